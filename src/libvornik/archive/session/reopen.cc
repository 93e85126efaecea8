#include "libvornik/archive/session/reopen.h"

#include <algorithm>
#include <cinttypes>
#include <optional>
#include <utility>
#include <vector>

#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libvornik/archive/format/first_commit.h"
#include "libvornik/archive/session/scan.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/base/hex.h"
#include "libvornik/engine/volume_identity.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/orvel.h"

namespace {

int fail(const ar_io* io, int code, const std::string& what) {
  kiv_log(KIV_LOG_ERROR, "ar#%u: reopen failed: %s: %d %s", io->id, what.c_str(), code,
          ar_strerror(code));
  return code;
}

int lock_and_list(ar_io* io, std::vector<uint32_t>& volumes) {
  if (!ar_io_is_object_storage(io)) {
    ar_error details;
    const int locked = vol_open(io, vol_first(io), false, &details);
    if (locked != 0 && locked != AR_ERR_FILE_NOT_FOUND) {
      ar_error_test_and_set(&io->retry.error, &details);
      return fail(io, locked, "failed to open volume 0");
    }
    if (const int result = vol_enum(io, &volumes, &io->retry.error)) {
      return fail(io, result, "failed to find archive files");
    }
  }
  if (volumes.empty()) volumes = {0};
  return 0;
}

// What the reader needs is given up only by a later commit. That `reuse_seq` has not moved says
// nothing: its new value reaches the file only after space was punched or written over.
int check_reader(ar_io* io, const ar_ci& read, const ar_ci& newest) {
  ar_ci committed = newest;
  if (newest.is_checkpoint() && newest.commit_offs == read.offs) {
    const int result = ar_ci_read(io, read.offs, committed, &io->retry.error);
    if (result != 0) return fail(io, result, "failed to read the commit page");
  }
  if (committed.offs == read.offs && committed.session == read.session &&
      committed.commit_seq == read.commit_seq) {
    return 0;
  }
  return fail(io, AR_ERR_CHANGED,
              kiv_format("there is another commit: was %" PRIu64 " at %" PRIu64 " now %" PRIu64
                         " at %" PRIu64 ", error",
                         read.commit_seq, read.offs, newest.commit_seq, newest.commit_offs));
}

int check_writer(const ar_io* io, const ar_position& position, const ar_ci& ci, uint32_t volume) {
  // The open may have cut the checkpoint off that it found.
  if (ci.session != position.session && ci.session != position.found_session &&
      ci.session != position.committed.session) {
    if (ar_flags_get_write_mode(ci.flags) != io->mode) {
      kiv_log(KIV_LOG_ERROR, "ar#%u: reopen failed: can't open volume %u for write", io->id,
              volume);
      return AR_ERR_CHANGED;
    }
    return fail(io, AR_ERR_CHANGED,
                "write id changed: was " + hex_encode(position.session) + '/' +
                    hex_encode(position.found_session) + " current " + hex_encode(ci.session) +
                    ", error");
  }
  // As when the share has come back from an older copy, or without its last volume.
  if (ci.commit_seq < position.committed.commit_seq) {
    return fail(io, AR_ERR_CHANGED,
                kiv_format("the last commit is gone: was %" PRIu64 " now %" PRIu64 ", error",
                           position.committed.commit_seq, ci.commit_seq));
  }
  if (ci.ci_seq <= position.ci_seq) return 0;
  return fail(io, AR_ERR_CHANGED,
              kiv_format("current ci_seq %" PRIu64 " is too new (must be %" PRIu64 "), error",
                         ci.ci_seq, position.ci_seq));
}

int check_newest(const archive* ar, const ar_ci& ci, uint32_t volume) {
  ar_io* io = ar->io.get();
  const ar_position& position = *ar->position;
  if (ci.uuid != position.uuid) {
    return fail(io, AR_ERR_CHANGED,
                "uuid changed: was " + hex_encode(position.uuid) + " now " + hex_encode(ci.uuid) +
                    ", error");
  }
  return ar_is_readonly(ar) ? check_reader(io, position.committed, ci)
                            : check_writer(io, position, ci, volume);
}

// The storage service deletes no file that somebody has locked. Elsewhere the lock has to be asked
// for, or a writer at work would go on in a file without a name.
int open_unlocked(const ar_io* io, ar_io_file** file) {
  const bool is_service = ar_io_is_orvel_dir(io->dir);
  const int opened = io->dir->ops.open_file(io->dir, io->name,
                                            is_service ? KIV_O_RDONLY : KIV_O_RDWR, file, nullptr);
  if (opened < 0 || is_service) return opened;
  const int locked = (*file)->ops.lock(*file, AR_LOCK_WRITE, nullptr);
  if (locked < 0) (*file)->ops.close(std::exchange(*file, nullptr), nullptr);
  return locked;
}

// The first commit page of an archive lies at its beginning, and stays there. Before it there may
// be what was left of an earlier first commit.
bool holds_others_commit(const archive* ar, ar_io_file* file) {
  uint64_t size = 0;
  if (file->ops.get_file_size(file, &size, nullptr) < 0) return true;
  std::vector<uint8_t> bytes(std::min(size, 2 * AR_FIRST_COMMIT_MAX_SIZE));
  const int count = file->ops.pread(file, bytes.data(), bytes.size(), 0, nullptr);
  if (count != static_cast<int>(bytes.size())) return true;
  const std::optional<ar_ci> ci = ar_last_ci_in(ar->io.get(), bytes, 0, 0);
  return ci && ci->uuid != ar->position->uuid;
}

}  // namespace

int ar_check_owner(archive* ar, const ar_vol& volume) {
  ar_io* io = ar->io.get();
  const ar_position& position = *ar->position;
  if (ar_io_is_object_storage(io) || position.committed.offs == AR_NO_OFFSET) return 0;
  ar_ci own, found;
  int result = 0;
  do {
    own = position.committed;
    result = ar_ci_read(io, own.offs, found, nullptr);
    // If the archive has committed meanwhile, the page may have been used again.
  } while (own.offs != position.committed.offs);

  const bool is_there = result == 0 && found.uuid == own.uuid && found.session == own.session &&
                        found.commit_seq == own.commit_seq;
  // Another archive that is still being copied over this one has its beginning before its end.
  if (is_there) {
    const bool says_all = volume.index != 0 && vol_find(io, own.offs) == &volume;
    return says_all ? 0 : vol_check_writer(io, &volume, nullptr);
  }
  if (result != 0 && result != AR_ERR_CORRUPTED && result != AR_ERR_FILE_NOT_FOUND) return result;
  kiv_log(KIV_LOG_ERROR,
          "ar#%u: \"%s\" holds another archive now: the commit page at %" PRIu64 " is gone", io->id,
          io->path.c_str(), own.offs);
  return AR_ERR_CHANGED;
}

bool ar_is_still_without_commit(archive* ar) {
  const ar_io* io = ar->io.get();
  ar_io_file* const locked = vol_first(ar->io.get())->file;
  ar_io_file* file = locked;
  const int opened = locked == nullptr ? open_unlocked(io, &file) : 0;
  if (opened == -KIV_ERR_NOT_FOUND) return true;
  const bool is_taken = opened < 0 || holds_others_commit(ar, file);
  if (file != locked) file->ops.close(file, nullptr);
  if (is_taken) {
    kiv_log(KIV_LOG_WARNING, "ar#%u: \"%s\" is not deleted, it may be somebody else's now (err %d)",
            io->id, io->path.c_str(), opened);
  }
  return !is_taken;
}

int __io_reopen(archive* ar) {
  ar_io* io = ar->io.get();
  std::vector<uint32_t> volumes;
  if (const int result = lock_and_list(io, volumes)) return result;

  ar_newest_ci newest;
  const int found = ar_find_newest_ci(io, volumes, AR_NO_OFFSET, newest, &io->retry.error);
  if (found < 0) {
    const bool is_open = newest.volume->vol().file != nullptr;
    return fail(io, found,
                kiv_format("failed to %s volume %u", is_open ? "read" : "open", newest.index));
  }
  for (const uint32_t index : volumes) {
    if (found == 0 && index == newest.index) break;
    kiv_log(KIV_LOG_DEBUG, "ar#%u: reopen: failed to find checkpoint in volume %u", io->id, index);
  }
  // Before the first commit there is none. What has been written of it is read back.
  if (found != 0 && ar->position->committed.offs == AR_NO_OFFSET) return 0;
  if (found != 0) return fail(io, AR_ERR_CORRUPTED, "archive header not found");
  if (const int result = check_newest(ar, *newest.scan.newest, newest.index)) return result;
  if (newest.index <= vol_last(io)->index) return 0;
  const int result = vol_open(io, vol_last(io), false, &io->retry.error);
  return result == 0
             ? 0
             : fail(io, result, kiv_format("failed to open volume %u", vol_last(io)->index));
}
