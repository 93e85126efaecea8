#include "libvornik/engine/volume_identity.h"

#include <algorithm>
#include <mutex>
#include <optional>
#include <shared_mutex>

#include "libkiv_io/log.h"
#include "libvornik/engine/idle_files.h"
#include "libvornik/engine/storage.h"
#include "libvornik/engine/volume_bytes.h"
#include "libvornik/engine/volumes.h"
#include "platform/other_users.h"

namespace {

// Whether files can be told apart by their numbers while they are open.
bool has_numbers(const ar_io* io) { return (io->features & AR_IO_UNLINK_WHILE_OPEN) != 0; }

// The volumes of a folder, whose files have an identity.
bool has_volume_files(const ar_io* io) {
  return io->dir != nullptr && ar_io_is_multivolume(io) && io->dir->ops.stat != nullptr;
}

bool is_same_file(const kiv_stat& a, const kiv_stat& b) {
  return a.device == b.device && a.inode == b.inode;
}

// Some file systems, such as those of USB sticks, number their files anew while nobody has them
// open. Another user's file with the same size and time is no such one.
bool is_same_or_renumbered(const kiv_stat& own, const kiv_stat& found) {
  return is_same_file(own, found) ||
         (own.size == found.size && own.mtime_us == found.mtime_us && own.owner == found.owner);
}

// 1 with what has the volume's name, 0 if nothing has, or a failure.
int find_named(const ar_io* io, const ar_vol& vol, kiv_stat* found, ar_error* error) {
  ar_error details;
  const int result = io->dir->ops.stat(io->dir, add_index(io->name, vol.index), 0, found, &details);
  if (result >= 0) return 1;
  if (result == -KIV_ERR_NOT_FOUND) return 0;
  ar_error_test_and_set(error, &details);
  return ar_slot_error(result);
}

// Of the file as it is, or as it was closed. None if it was never seen.
std::optional<kiv_stat> status_of(ar_vol& vol) {
  const std::lock_guard neither_opened_nor_closed(vol.mutex);
  if (vol.file == nullptr) return vol.closed;
  kiv_stat status;
  if (!vol.file->ops.stat || vol.file->ops.stat(vol.file, &status, nullptr) < 0) return {};
  return status;
}

std::vector<ar_file_state> states_of_volumes(ar_io* io) {
  std::vector<ar_file_state> states;
  for (auto& [start, vol] : io->volumes) {
    const kiv_stat status = status_of(vol).value_or(kiv_stat());
    states.push_back(
        {{status.device, status.inode}, status.size, status.mtime_us, status.ctime_us});
  }
  return states;
}

// Whether the file's last commit information is that of another archive, or another volume: 1 or 0,
// or a runtime error.
int is_others(const ar_io* io, const ar_vol& vol, ar_io_file* file, ar_error* error) {
  const ar_vol_uuid& uuid = io->file_index->known.uuid;
  if (uuid == ar_vol_uuid{}) return 0;
  if (vol.index == 0) {
    const std::optional<ar_vol_uuid> found = vol_read_uuid(file);
    return found && *found != uuid ? 1 : 0;
  }
  const int writer = vol_find_writer(file, vol.index, uuid, error);
  return writer < 0 ? writer : (writer == kAnother ? 1 : 0);
}

bool others_may_change_folder(const ar_io* io) {
  kiv_stat found;
  if ((io->features & AR_IO_LOCAL) == 0 || io->dir->ops.stat(io->dir, "", 0, &found, nullptr) < 0) {
    return false;
  }
  struct stat folder {};
  folder.st_uid = found.owner;
  folder.st_mode = found.mode;
  return !Platform::OnlyWeMayChange(folder);
}

// Whether a file that has its number from before, 1 or 0, may still be any other: while the archive
// was closed, another user may have given it the volume's name. Written into as free space, it
// would be destroyed.
int is_volume(const ar_io* io, const ar_vol& vol, uint64_t size, ar_io_file* file,
              ar_error* error) {
  // Until the last commit was read, volumes are only looked into.
  const bool may_be_written =
      io->mode != AR_MODE_READONLY && io->file_index->known.uuid != ar_vol_uuid{};
  if (vol.index == 0 || !may_be_written || !others_may_change_folder(io)) return 1;
  return size == 0 ? 0 : vol_begins_like_one(file, vol.index, error);
}

int refuse(const ar_io* io, const ar_io_file* file, const char* why, int result) {
  kiv_log(KIV_LOG_ERROR, "io#%u: \"%s\" %s", io->id, file->path.c_str(), why);
  return result;
}

}  // namespace

int vol_check_opened(const ar_io* io, const ar_vol& vol, ar_io_file* file, ar_error* error) {
  if (!(has_numbers(io) || vol.closed) || !io->dir->ops.stat || !file->ops.stat) return 0;
  kiv_stat opened, named;
  if (const int result = file->ops.stat(file, &opened, error); result < 0) {
    return ar_slot_error(result);
  }
  const int found = has_numbers(io) ? find_named(io, vol, &named, error) : 1;
  if (found < 0) return found;
  if (has_numbers(io) && (found == 0 || !is_same_file(opened, named))) {
    return refuse(io, file, "was deleted while it was being locked", AR_ERR_LOCKED);
  }
  if (!vol.closed) return 0;

  int is_same = 0;
  if (is_same_or_renumbered(*vol.closed, opened)) {
    is_same = is_volume(io, vol, opened.size, file, error);
  } else if (!has_numbers(io) || vol.closed->inode == 0) {
    // On a share the numbers may change at any time, and a file that was away has none.
    const int others = is_others(io, vol, file, error);
    is_same = others < 0 ? others : 1 - others;
  }
  if (is_same != 0) return ar_slot_error(is_same);
  return refuse(io, file, "is another file than before", AR_ERR_CHANGED);
}

int vol_is_in_place(ar_io* io, ar_vol& vol, ar_error* error) {
  const std::optional<kiv_stat> own = status_of(vol);
  kiv_stat named;
  const int found = find_named(io, vol, &named, error);
  // A share that does not answer now has said that all is stored.
  if (!has_numbers(io)) return found != 0 ? 1 : 0;
  if (found <= 0 || !own) return found;
  const bool is_open = vol.file != nullptr;
  return (is_open ? is_same_file(*own, named) : is_same_or_renumbered(*own, named)) ? 1 : 0;
}

int vol_check_place(ar_io* io, ar_vol& vol, ar_error* error) {
  const int in_place = has_volume_files(io) ? vol_is_in_place(io, vol, error) : 1;
  if (in_place != 0) return std::min(in_place, 0);
  kiv_log(KIV_LOG_ERROR, "io#%u: \"%s\" does not lead to the archive any more", io->id,
          ar_io_path_of(io, add_index(io->name, vol.index)).c_str());
  return AR_ERR_CHANGED;
}

int vol_check_names(ar_io* io, ar_error* error) {
  if (!has_volume_files(io)) return 0;
  const std::shared_lock using_files(io->io_lock);
  for (auto& [start, vol] : io->volumes) {
    if (vol.index != 0 && !vol.synced) continue;
    if (const int result = vol_check_place(io, vol, error)) return result;
    vol.synced = false;
  }
  return 0;
}

int vol_check_writer(const ar_io* io, const ar_vol* vol, ar_error* error) {
  const int result = is_others(io, *vol, vol->file, error);
  if (result <= 0) return ar_slot_error(result);
  return refuse(io, vol->file, "holds another archive now", AR_ERR_CHANGED);
}

bool vol_is_left_empty(const ar_io* io, uint32_t index) {
  const bool is_possible = index != 0 && (io->features & AR_IO_LOCAL) != 0 && has_volume_files(io);
  kiv_stat status;
  return is_possible &&
         io->dir->ops.stat(io->dir, add_index(io->name, index), KIV_STAT_NOFOLLOW, &status,
                           nullptr) >= 0 &&
         (status.mode & KIV_S_IFMT) == KIV_S_IFREG && status.size == 0;
}

void vol_list_files(ar_io* io) {
  if (!has_volume_files(io)) return;
  for (auto& [start, vol] : io->volumes) {
    if (vol.file != nullptr || vol.is_new) continue;
    kiv_stat status;
    vol.closed = find_named(io, vol, &status, nullptr) > 0 ? status : kiv_stat();
  }
  ar_file_page_index_check_volumes(io->file_index, states_of_volumes(io));
}

void vol_note_states(ar_io* io) {
  if (has_volume_files(io) && !io->volumes.empty()) io->file_index->volumes = states_of_volumes(io);
}
