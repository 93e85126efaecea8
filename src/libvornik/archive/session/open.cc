// Opening an archive, or making a new one.

#include <algorithm>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libkiv_io/random.h"
#include "libvornik/archive/session/commit.h"
#include "libvornik/archive/session/giving_back.h"
#include "libvornik/archive/session/header_reader.h"
#include "libvornik/archive/session/life.h"
#include "libvornik/archive/session/recovery.h"
#include "libvornik/archive/session/reports.h"
#include "libvornik/archive/session/search.h"
#include "libvornik/archive/space/checkpoint.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/state/throttle.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/base/hex.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/maps/unused_map.h"
#include "libvornik/orvel.h"

namespace {

constexpr uint32_t kModeBits = 0xFF;
constexpr uint64_t kMinHoleOnShares = 1 << 20;
// On object storage, data begins with the first object behind this offset.
constexpr uint64_t kMetaAreaLimit = 0x0FFFFFFFFFFFFFFF;

int check_mode(const archive* ar, const ar_io_dir* dir, ar_mode mode) {
  if (mode != AR_MODE_REWRITE) return 0;
  if ((dir->features & (AR_IO_SERIAL_READS | AR_IO_OBJECT_STORAGE)) != 0 ||
      ar_io_is_orvel_dir(dir)) {
    kiv_log(KIV_LOG_ERROR, "rewrite mode is not supported by \"%s\", rc=%d", dir->path.c_str(),
            AR_ERR_NOT_SUPPORTED);
  } else if (ar->io->check_write_protection) {
    kiv_log(KIV_LOG_ERROR, "rewrite mode is not supported on write-protected storage \"%s\", rc=%d",
            dir->path.c_str(), AR_ERR_NOT_SUPPORTED);
  } else {
    return 0;
  }
  return AR_ERR_NOT_SUPPORTED;
}

// Object 0 is the header's; the two areas grow from behind it and from far beyond.
int lay_out_objects(archive* ar) {
  ar_io* io = ar->io.get();
  if (io->split_size > kMetaAreaLimit) return AR_ERR_INVALID_PARAMS;
  ar->settings->features |= AR_FEATURE_OBJECT_STORAGE;
  io->meta_area_end = io->split_size;
  io->data_area_start = (kMetaAreaLimit / io->split_size + 1) * io->split_size;
  io->file_size = io->allocated_size = io->data_area_start;
  ar->position->history = murel_history_create(ar->position->ctime, io->allocated_size);
  return 0;
}

int start_new_archive(archive* ar) {
  ar_io* io = ar->io.get();
  ar_position& position = *ar->position;
  io->delete_on_close = true;
  // Whoever made an empty file may not have synced its name.
  io->write.names_changed = true;
  ar->transactions->mark_dirty();
  position.ctime = ar_get_real_time_ms(ar);
  if (kiv_get_urandom(position.uuid.data(), position.uuid.size()).failed()) return AR_ERR_INTERNAL;
  ar_io_set_split_size(io, io->split_size);
  if (ar_io_is_object_storage(io)) {
    if (const int result = lay_out_objects(ar)) return result;
  }
  archive_invalidate_page_cache(ar);
  archive_lsm_init(ar);
  ar_remove_left_over_objects(ar);
  const bool has_left_over = !ar_io_is_object_storage(io) && io->allocated_size != 0;
  return has_left_over ? ar_give_up_first_commit(ar) : 0;
}

// The last volume has refused a write, and another one may take it.
int start_vol_on_write_protected_archive(archive* ar, int result) {
  ar_io* io = ar->io.get();
  if (!error_is_write_protected(result, io, &io->error)) return result;
  io->write.error = 0;
  ar->transactions->replace_write_error(0);
  ar_error_fini(&io->error);
  kiv_log(KIV_LOG_INFO, "ar#%u: R/O: archive is write protected, starting new volume", io->id);
  io->file_size = io->allocated_size;
  if (const int started = vol_start(io)) return started;
  ar_space_start_chain(ar);
  return 0;
}

// A checkpoint with our session id lets a reopen tell our archive from one that another writer has
// touched, and it shows whether the last volume can be written.
int ar_reopen_init(archive* ar) {
  ar_io* io = ar->io.get();
  const bool needs_one = ar_io_reopen_enabled(io) && ar->pending_upgrade == nullptr;
  if (!needs_one) {
    if (!could_be_write_protected(io)) return 0;
    kiv_log(KIV_LOG_INFO, "ar#%u: R/O: writing checkpoint to make sure archive is writable...",
            io->id);
  }
  return start_vol_on_write_protected_archive(ar, ar_checkpoint_write_and_sync(ar));
}

// Makes the commit that the caller has chosen the newest, before any space of the later ones is
// used again. A killed writer would also leave the next one numbers that those have given already.
int give_up_later_commits(archive* ar) {
  ar->transactions->mark_dirty();
  return commit(ar, "return", 0);
}

// Whether a writer who goes on from the commit just found puts other data, under the same segment
// ids, where later commits have theirs. A tail in append mode can be left as it is.
bool overwrites_later_commits(archive* ar, const ar_found_header& header) {
  ar_io* io = ar->io.get();
  if (ar_is_readonly(ar) || ar_io_is_object_storage(io)) return false;
  const uint32_t next = vol_last(io)->index + 1;
  return std::find(header.volumes.begin(), header.volumes.end(), next) != header.volumes.end() ||
         (io->mode == AR_MODE_REWRITE && io->allocated_size > header.commit_end);
}

int read_header_without_readers(archive* ar, const ar_found_header& header) {
  ar_io* io = ar->io.get();
  if (const int result = ar_io_lock(io, AR_LOCK_EXCLUSIVE, &io->error)) return result;
  if (const int result = archive_hdr_read(ar, header)) return result;
  return ar_io_lock(io, AR_LOCK_WRITE, &io->error);
}

int load_archive(archive* ar, const ar_found_header& header) {
  const int loaded = header.is_chosen && overwrites_later_commits(ar, header)
                         ? read_header_without_readers(ar, header)
                         : archive_hdr_read(ar, header);
  if (loaded != 0) return loaded;
  if (ar_is_readonly(ar)) return 0;
  ar_space_cache_populate(ar);
  if (const int result = ar_reopen_init(ar)) return result;
  return header.is_chosen ? give_up_later_commits(ar) : ar_make_room(ar);
}

void take_into_use(archive* ar) {
  ar_space_usage usage;
  archive_get_space_usage(ar, &usage);
  check_space_usage(ar, usage.total);  // Only logs: what is there can still be read.
  ar_update_bottleneck(ar);
  ++ar_global_stats().archives;
  if (!ar_is_readonly(ar)) {
    lsm_automerge_resume(*ar->maps->unused);
    ar->throttle->join();
  }
  ar->opened = true;

  kiv_log(KIV_LOG_INFO, "ar#%u: opened archive path=\"%s\"", ar->io->id, ar->io->path.c_str());
  kiv_log(KIV_LOG_INFO, "ar#%u: archive %s", ar->io->id, archive_describe(ar).c_str());
  archive_space_usage_dump(KIV_LOG_INFO, ar, usage);
}

int open_done(archive* ar, int result, ar_error* error) {
  if (result == 0) {
    take_into_use(ar);
    return 0;
  }
  ar_io* io = ar->io.get();
  kiv_log(KIV_LOG_ERROR, "ar#%u: failed to open archive path=\"%s\" mode=%s uuid=%s, err=%d (%s)",
          io->id, io->path.c_str(), ar_mode_to_string(io->mode),
          hex_encode(ar->position->uuid).c_str(), result, ar_strerror(result));
  archive_fini(ar, error);
  ar_end_use(ar);
  return result;
}

int open_in_directory(archive* ar, const std::string& name, bool create, uint32_t volume,
                      uint64_t offset) {
  const kiv_co_ctx_scope cancelable(ar->io->context.get());
  if (const int result = vol_check_name(ar->io.get(), name, &ar->io->error)) return result;
  ar_found_header header;
  const int found = ar_search_archive(ar, create, volume, offset, header, &ar->io->error);
  if (found != 0) return found < 0 ? found : start_new_archive(ar);
  return load_archive(ar, header);
}

int open_in_file(archive* ar, ar_io_file* file, uint64_t offset) {
  ar_io* io = ar->io.get();
  const kiv_co_ctx_scope cancelable(io->context.get());
  if (const int result = ar_io_set_file(io, AR_MODE_READONLY, file)) {
    file->ops.close(file, nullptr);
    return result;
  }
  kiv_log(KIV_LOG_INFO, "ar#%u: opening archive path=\"%s\"", io->id, io->path.c_str());
  ar_found_header header;
  const int found = ar_hdr_find(ar, *vol_first(io), offset, header, &io->error);
  if (found != 0) return found < 0 ? found : AR_ERR_CORRUPTED;
  return load_archive(ar, header);
}

}  // namespace

int archive_open_at(archive* ar, ar_io_dir* dir, const std::string& name, uint32_t mode_and_flags,
                    uint32_t volume, uint64_t offset, ar_error* error) {
  ar_begin_use(ar);
  const auto mode = static_cast<ar_mode>(mode_and_flags & kModeBits);
  const char* mode_name = ar_mode_to_string(mode);
  const bool create = (mode_and_flags & AR_OPEN_CREATE) != 0 && mode != AR_MODE_READONLY;
  if (const int result = check_mode(ar, dir, mode)) {
    archive_fini(ar, error);
    ar_end_use(ar);
    return result;
  }

  ar_io* io = ar->io.get();
  ar_io_set_dir(io, dir, name, mode);
  if ((io->features & AR_IO_NETWORK_SHARE) != 0) {
    uint64_t& min_hole_size = ar->settings->punch.min_hole_size;
    min_hole_size = std::max(min_hole_size, kMinHoleOnShares);
  }
  kiv_log(KIV_LOG_INFO, "ar#%u: opening archive path=\"%s\" in %s mode%s", io->id, io->path.c_str(),
          mode_name, create ? " (create)" : "");
  return open_done(ar, open_in_directory(ar, name, create, volume, offset), error);
}

int archive_open(archive* ar, ar_io_dir* dir, const std::string& name, uint32_t mode,
                 ar_error* error) {
  return archive_open_at(ar, dir, name, mode, AR_ANY_VOLUME, AR_NO_OFFSET, error);
}

int archive_open_single_file(archive* ar, ar_io_file* file, uint64_t offset, ar_error* error) {
  ar_begin_use(ar);
  return open_done(ar, open_in_file(ar, file, offset), error);
}
