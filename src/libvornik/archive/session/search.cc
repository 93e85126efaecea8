#include "libvornik/archive/session/search.h"

#include <cinttypes>
#include <optional>
#include <shared_mutex>

#include "libkiv_io/log.h"
#include "libvornik/archive/format/first_commit.h"
#include "libvornik/archive/session/scan.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/base/hex.h"
#include "libvornik/engine/storage.h"
#include "libvornik/engine/volume_mark.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/engine/writes.h"

namespace {

// Loading the commit that a scan has found

int check_found(const ar_io* io, const ar_ci& ci) {
  if (const int result = hdr_check_version(io->id, ci.version)) return result;
  const bool fits_storage =
      !ar_io_is_object_storage(io) || (ci.hdr_offs == 0 && !ci.is_checkpoint());
  if (ar_ci_is_sane(ci) && fits_storage) return 0;
  kiv_log(KIV_LOG_ERROR,
          "ar#%u: commit info at %" PRIu64 " is inconsistent: header %" PRIu64
          ":%u, commit at %" PRIu64,
          io->id, ci.offs, ci.hdr_offs, ci.hdr_length, ci.commit_offs);
  return AR_ERR_CORRUPTED;
}

// Those up to the commit page's. A checkpoint may lie in a later one, which is a left-over.
int enter_volumes(ar_io* io, const ar_ci& ci) {
  std::vector<uint8_t> table;
  for (const ar_ci_volume& entry : ci.volumes) {
    if (entry.start > ci.commit_offs) continue;
    const ar_vol vol(entry.index, entry.start);
    table.resize(table.size() + AR_VOL_ENTRY_SIZE);
    vol_to_disk(&vol, &table[table.size() - AR_VOL_ENTRY_SIZE]);
  }
  return vol_parse_info(io, table);
}

int differs(const ar_io* io, const char* what, const std::string& actual,
            const std::string& known) {
  kiv_log(KIV_LOG_ERROR, "ar#%u: %s: actual commit info has one %s, but last known one is %s",
          io->id, what, actual.c_str(), known.c_str());
  return AR_ERR_CORRUPTED;
}

// Goes from a checkpoint to the commit page that it repeats.
int hdr_ci_read(ar_io* io, const ar_ci& checkpoint, ar_ci& ci, ar_error* error) {
  using std::to_string;
  if (const int result = ar_ci_read(io, checkpoint.commit_offs, ci, error)) return result;
  if (ci.uuid != checkpoint.uuid) {
    return differs(io, "archive UUID does not match", hex_encode(ci.uuid),
                   hex_encode(checkpoint.uuid));
  }
  if (ci.commit_seq != checkpoint.commit_seq) {
    return differs(io, "commit sequence is broken", to_string(ci.commit_seq),
                   to_string(checkpoint.commit_seq));
  }
  if (ci.ci_seq > checkpoint.ci_seq) {
    return differs(io, "CI sequence is broken", to_string(ci.ci_seq), to_string(checkpoint.ci_seq));
  }
  if (ci.is_checkpoint() || ci.hdr_offs != checkpoint.hdr_offs) {
    return differs(io, "commit is another", to_string(ci.hdr_offs), to_string(checkpoint.hdr_offs));
  }
  return enter_volumes(io, ci);
}

// Finds the commit page, and lets the archive end with its file.
int load_from_volumes(ar_io* io, ar_vol& searched, const ar_scan& scan, ar_ci& ci,
                      ar_error* error) {
  if (const int result = enter_volumes(io, ci)) return result;
  ar_vol* known = vol_by_index(io, searched.index);
  if (known != nullptr && known != &searched) {
    ar_io_set_file_vol(io, std::exchange(searched.file, nullptr), scan.file_size, searched.index);
  }
  if (ci.is_checkpoint()) {
    if (const int result = hdr_ci_read(io, *scan.newest, ci, error)) return result;
  } else if (known != vol_last(io)) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: commit info in vol %u names a later volume", io->id,
            searched.index);
    return AR_ERR_CORRUPTED;
  }

  ar_vol* last = vol_last(io);
  uint64_t size = scan.file_size;
  if (last != known) {
    if (const int result = vol_open(io, last, false, error)) return result;
    if (const int result = ar_vol_size(*last, &size, error)) return result;
  }
  io->file_size = io->allocated_size = last->start + size;
  return 0;
}

// A reader gives nothing up, so it need not know of a copy behind which there is more.
int find_commit_end(ar_io* io, const ar_ci& newest, const ar_ci& ci, uint64_t* end,
                    ar_error* error) {
  *end = ci.offs + AR_PAGE_SIZE;
  if (io->allocated_size < *end + AR_PAGE_SIZE) return 0;
  if (newest.offs != *end) {
    if (io->mode == AR_MODE_READONLY) return 0;
    ar_ci copy;
    ar_error details;
    const int result = ar_ci_read_copy(io, ci.offs, copy, &details);
    if (result == AR_ERR_CORRUPTED) return 0;
    const bool is_unreadable = result == AR_ERR_IO && (ci.flags & AR_CI_HAS_COPY) != 0;
    if (result != 0 && !is_unreadable) {
      ar_error_test_and_set(error, &details);
      return result;
    }
  }
  *end += AR_PAGE_SIZE;
  return 0;
}

int read_header(ar_io* io, const ar_ci& ci, ar_scan& scan, ar_found_header& header,
                ar_error* error) {
  std::vector<uint8_t> pages = std::move(scan.object);
  if (ar_io_is_object_storage(io)) {
    pages.resize(ci.hdr_length);
  } else if (const int result = ar_read_pages(io, ci.hdr_offs, ci.hdr_length, pages, error)) {
    return result;
  }
  return ar_join_payloads(io, AR_PAGE_HDR, ci.hdr_offs, pages, header.stream);
}

int check_write_mode(const archive* ar, const ar_ci& ci) {
  const ar_mode last = ar_flags_get_write_mode(ci.flags);
  if (ar_is_readonly(ar) || ar->io->mode == last || ar->settings->allow_write_mode_change) return 0;
  kiv_log(KIV_LOG_ERROR, "ar#%u: can't open in %s mode an archive that was written in %s mode",
          ar->io->id, ar_mode_to_string(ar->io->mode), ar_mode_to_string(last));
  return AR_ERR_READ_ONLY;
}

void take_position(ar_position& position, const ar_ci& newest, const ar_ci& committed) {
  position.committed = committed;
  position.uuid = committed.uuid;
  position.commit_seq = committed.commit_seq;
  position.ci_offs = committed.offs;
  position.first_ci_offs = committed.first_offs;
  position.ci_seq = newest.ci_seq;
  position.found_session = newest.session;
}

// Locking and listing

int list_volumes(ar_io* io, bool locked, std::vector<uint32_t>& volumes, ar_error* error) {
  const int result = locked ? vol_enum(io, &volumes, error) : vol_enum_to_lock(io, &volumes, error);
  if (result != 0) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: failed to find archive files: %d %s", io->id, result,
            ar_strerror(result));
  }
  return result;
}

// Only a listing made under the lock tells what there is. `volumes` comes from one before it.
int lock_first_volume(ar_io* io, bool create, std::vector<uint32_t>& volumes, ar_error* error) {
  // The first volumes may have been taken away. Then a writer makes one to lock.
  const bool only_later_ones = !volumes.empty() && volumes.back() != 0;
  if (only_later_ones && io->mode == AR_MODE_READONLY) return 0;
  if (const int result = vol_open(io, vol_first(io), create || only_later_ones, error))
    return result;

  if (const int result = list_volumes(io, true, volumes, error)) return result;
  if (volumes.empty() || volumes.back() != 0) volumes.push_back(0);  // Without volumes.
  return 0;
}

int lock_objects(ar_io* io, bool create, std::vector<uint32_t>& volumes, ar_error* error) {
  volumes = {0};
  if (const int result = ar_io_open_lock_file(io, create, error)) return result;
  return ar_io_lock(io, ar_mode_to_lock(io->mode), error);
}

int lock_and_list(ar_io* io, bool create, std::vector<uint32_t>& volumes, ar_error* error) {
  if (ar_io_is_multivolume(io) && io->name.find('/') != std::string::npos) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: the volumes of \"%s\" can't be listed: open its own folder",
            io->id, io->name.c_str());
    return AR_ERR_INVALID_PARAMS;
  }
  // This one also finds out whether the archive is a folder of objects.
  if (const int result = list_volumes(io, false, volumes, error)) return result;
  return ar_io_is_object_storage(io) ? lock_objects(io, create, volumes, error)
                                     : lock_first_volume(io, create, volumes, error);
}

// Empties the first volume if all it holds is a first commit that was cut short: 1, else 0. Under
// version 2 of the storage protocol a file only grows, so there the sizes tell of what is left.
int clear_first_commit(ar_io* io, ar_error* error) {
  if (ar_io_is_object_storage(io)) return 0;  // An object is whole or not there.
  uint64_t size = 0;
  if (const int result = ar_vol_size(*vol_first(io), &size, error)) return result;
  if (size > AR_FIRST_COMMIT_MAX_SIZE) return 0;
  std::vector<uint8_t> file;
  if (const int result = ar_read_pages(io, 0, size, file, error)) return result;
  if (!ar_is_cut_short_first_commit(file)) return 0;

  int result = ar_io_trunc(io, 0, error);
  if (result == AR_ERR_NOT_SUPPORTED) {
    io->file_size = io->allocated_size = size;
    result = 0;
  }
  // After another crash, old pages must not lie among new ones.
  if (result == 0) result = ar_io_write_sync(io);
  if (result != 0) return result;
  kiv_log(KIV_LOG_INFO, "ar#%u: the first commit was cut short, the archive begins anew", io->id);
  return 1;
}

int load_commit(archive* ar, ar_vol& vol, ar_scan& scan, ar_found_header& header, ar_error* error) {
  ar_io* io = ar->io.get();
  ar_ci ci = *scan.newest;
  if (const int result = check_found(io, ci)) return result;
  header.offset = ci.hdr_offs;
  header.newest_ci = ci.offs;
  if (!ar_io_is_object_storage(io)) {
    if (const int result = load_from_volumes(io, vol, scan, ci, error)) return result;
    const int result = find_commit_end(io, *scan.newest, ci, &header.commit_end, error);
    if (result != 0) return result;
  }
  if (const int result = check_write_mode(ar, ci)) return result;
  take_position(*ar->position, *scan.newest, ci);
  archive_invalidate_page_cache(ar);
  return read_header(io, ci, scan, header, error);
}

// 1 if nothing but a missing or empty file was found, or one that could be emptied; else 0.
int begins_anew(ar_io* io, int found, const ar_scan& scan, ar_error* error) {
  if (found == AR_ERR_FILE_NOT_FOUND) return ar_io_is_object_storage(io) ? 1 : found;
  if (found < 0) return found;
  if (scan.file_size != 0) return clear_first_commit(io, error);
  if (ar_io_is_object_storage(io)) return 1;
  // Somebody may have emptied it, and been killed before the sync.
  vol_first(io)->written = true;
  const int result = ar_io_write_sync(io);
  return result == 0 ? 1 : result;
}

// Finds the archive's newest CI page: `ar_find_newest_ci`, or AR_ERR_FILE_NOT_FOUND if a later
// volume has had a commit and is away. That is asked before anything is loaded, since the missing
// volume's commits may have given up what this one needs.
int find_last_ci(ar_io* io, std::vector<uint32_t>& volumes, ar_newest_ci& newest, ar_error* error) {
  for (std::optional<uint32_t> marked;; marked = newest.index) {
    newest.scan = {};
    const int found = ar_find_newest_ci(io, volumes, AR_NO_OFFSET, newest, error);
    if (found != 0 || !ar_io_is_multivolume(io)) return found;
    const int has_mark =
        vol_has_mark(newest.volume->vol().file, newest.index, newest.scan.newest->uuid, error);
    if (has_mark <= 0) return ar_slot_error(has_mark);
    if (marked == newest.index) return vol_refuse_absent(io, newest.index, volumes, error);
    // Under a reader, the writer may have gone on in another volume since this was listed.
    if (const int result = list_volumes(io, true, volumes, error)) return result;
  }
}

// A share may give a file another number each time.
ar_file_id first_file_id(ar_io* io) {
  if (ar_io_is_object_storage(io) || !(io->features & AR_IO_UNLINK_WHILE_OPEN)) return {};
  ar_io_file* file = vol_first(io)->file;
  kiv_stat status;
  if (!file || !file->ops.stat || file->ops.stat(file, &status, nullptr) < 0) return {};
  return {status.device, status.inode};
}

}  // namespace

int ar_hdr_find(archive* ar, ar_vol& vol, uint64_t max_offset, ar_found_header& header,
                ar_error* error) {
  ar_scan scan;
  if (const int result = ar_ci_scan(ar->io.get(), vol, max_offset, scan, error)) return result;
  return scan.newest ? load_commit(ar, vol, scan, header, error) : 1;
}

int ar_search_archive(archive* ar, bool create, uint32_t volume, uint64_t offset,
                      ar_found_header& header, ar_error* error) {
  ar_io* io = ar->io.get();
  header.is_chosen = volume != AR_ANY_VOLUME || offset != AR_NO_OFFSET;
  create = create && !ar_is_readonly(ar) && !header.is_chosen;
  if (const int result = lock_and_list(io, create, header.volumes, error)) return result;
  create = create && header.volumes == std::vector<uint32_t>{0};

  const std::vector<uint32_t> searched =
      volume == AR_ANY_VOLUME ? header.volumes : std::vector<uint32_t>{volume};
  if (offset != AR_NO_OFFSET && searched.size() > 1) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: archive volume for open_at is undefined", io->id);
    return AR_ERR_INVALID_PARAMS;
  }

  ar_newest_ci newest;
  ar_error details;
  const int found = header.is_chosen ? ar_find_newest_ci(io, searched, offset, newest, &details)
                                     : find_last_ci(io, header.volumes, newest, &details);
  int result = found;
  if (found == 0) {
    result = load_commit(ar, newest.volume->vol(), newest.scan, header, &details);
    const int closed = newest.volume->close(&details);
    if (result == 0) result = closed;
    if (result == 0) return 0;
  } else if (create) {
    result = begins_anew(io, found, newest.scan, &details);
    if (result == 1) return 1;
  }
  if (result < 0) {
    if (found == AR_ERR_FILE_NOT_FOUND && volume != AR_ANY_VOLUME) {
      kiv_log(KIV_LOG_ERROR, "ar#%u: archive volume %u is not found", io->id, volume);
    }
    ar_error_test_and_set(error, &details);
    return result;
  }
  kiv_log(KIV_LOG_ERROR, "ar#%u: can't find header in %zu volumes (last=%u, create=%d), aborting",
          io->id, searched.size(), searched.front(), create);
  return AR_ERR_CORRUPTED;
}

int ar_reread_header(archive* ar) {
  ar_io* io = ar->io.get();
  const std::shared_lock using_files(io->io_lock);
  ar_ci ci;
  if (const int result = ar_ci_read(io, ar->position->committed.offs, ci, nullptr)) return result;
  ar_scan scan;
  ar_found_header header;
  return read_header(io, ci, scan, header, nullptr);
}

void archive_invalidate_page_cache(archive* ar) {
  ar_io* io = ar->io.get();
  const ar_position& position = *ar->position;
  io->file_index = ar_file_page_index_invalidate(
      io->file_index, {position.uuid, position.commit_seq, position.committed.session},
      first_file_id(io));
  archive_set_file_id(ar, io->file_index->id);
}
