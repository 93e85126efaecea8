#include "libvornik/engine/io.h"

#include <cerrno>
#include <cinttypes>
#include <memory>
#include <mutex>
#include <shared_mutex>

#include "libkiv_io/log.h"
#include "libkiv_io/random.h"
#include "libkiv_io/system.h"
#include "libvornik/base/hex.h"
#include "libvornik/engine/reads.h"
#include "libvornik/engine/retry.h"
#include "libvornik/engine/storage.h"
#include "libvornik/engine/volume_identity.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/engine/writes.h"
#include "libvornik/local.h"

namespace {

constexpr uint32_t kReadersPatienceMs = 1000;
constexpr uint32_t kLockPauseMs = 5;
constexpr const char* kModeNames[] = {"append", "rewrite", "readonly"};

uint64_t whole_pages(uint64_t size) { return size - size % AR_PAGE_SIZE; }

void set_file_id(ar_io* io) {
  ar_file_page_index_put(io->file_index);
  const std::string storage = io->dir != nullptr ? io->dir->storage : "";
  io->file_index = ar_file_page_index_get_for_path(io->cache, storage, io->path);
  io->id = io->file_index->id;
}

void bind(ar_io* io, std::string path, ar_mode mode) {
  io->path = std::move(path);
  io->mode = mode;
  io->open_time_ms = get_abs_time_ms();
  io->read.read_ahead = !(io->features & AR_IO_NO_READ_AHEAD);
  set_file_id(io);
}

void delete_files(ar_io* io) {
  if (!(io->features & AR_IO_UNLINK_WHILE_OPEN)) vol_close_all(io);
  if (int rc = vol_unlink_own(io)) {
    kiv_log(KIV_LOG_WARNING, "io#%u: failed to unlink archive path=\"%s\", err=%d (%s)", io->id,
            io->path.c_str(), rc, ar_strerror(rc));
  }
}

// Deletes only files that belong to the engine's own records.
int drop_volumes_behind(ar_io* io, const ar_vol* kept, ar_error* error) {
  std::vector<uint32_t> made;
  for (ar_vol* last = vol_last(io); last != kept; last = vol_last(io)) {
    if (int rc = vol_close(last, error)) return rc;
    if (!last->is_new) made.push_back(last->index);
    io->volumes.erase(last->start);
  }
  for (const uint32_t index : made) {
    ar_error details;
    const int rc = vol_unlink(io, index, &details);
    if (rc == 0 || rc == AR_ERR_FILE_NOT_FOUND) continue;
    ar_error_test_and_set(error, &details);
    return rc;
  }
  return 0;
}

// Where a writer uses space again, it is alone for a moment after each commit.
int lock_patiently(ar_io_file* file, ar_lock_kind kind, ar_error* error) {
  const uint64_t deadline = get_abs_time_ms() + (kind == AR_LOCK_READ ? kReadersPatienceMs : 0);
  for (;;) {
    ar_error details;
    const int result = file->ops.lock(file, kind, &details);
    if (result == -KIV_ERR_LOCKED && get_abs_time_ms() < deadline &&
        kiv_co_io_wait_cancelable(kLockPauseMs) == KIV_TIMED_OUT) {
      continue;
    }
    ar_error_test_and_set(error, &details);
    return result;
  }
}

// For calls that a storage may not have.
int support_error(int result) {
  return result == -KIV_ERR_NOT_SUPPORTED ? AR_ERR_NOT_SUPPORTED : ar_slot_error(result);
}

}  // namespace

const char* ar_mode_to_string(ar_mode mode) {
  KIV_ASSERT(mode >= AR_MODE_APPEND && mode <= AR_MODE_READONLY);
  return kModeNames[mode];
}

ar_mode ar_mode_from_string(std::string_view text) {
  for (const ar_mode mode : {AR_MODE_APPEND, AR_MODE_REWRITE, AR_MODE_READONLY}) {
    if (text == kModeNames[mode]) return mode;
  }
  return AR_MODE_INVALID;
}

ar_lock_kind ar_mode_to_lock(ar_mode mode) {
  KIV_ASSERT(mode != AR_MODE_INVALID);
  return mode == AR_MODE_READONLY ? AR_LOCK_READ : AR_LOCK_WRITE;
}

void ar_io_init(ar_io* io) {
  KIV_ASSERT(io->file_index == nullptr);
  std::destroy_at(io);
  std::construct_at(io);
}

int ar_io_fini(ar_io* io, ar_error* error) {
  int result = 0;
  if (io->file_index != nullptr) {
    ar_io_dump(KIV_LOG_DETAIL, io);
    ar_io_write_queue_fini(io);
    ar_io_read_queue_fini(&io->read);
    if (io->lock_file != nullptr) result = ar_io_lock(io, AR_LOCK_NONE, &io->error);
    if (io->delete_on_close && io->dir != nullptr && !ar_io_is_object_storage(io)) delete_files(io);
    if (io->delete_on_close) ar_io_forget_pages(io);
    if (io->mode != AR_MODE_READONLY) vol_note_states(io);
    ar_file_page_index_put(std::exchange(io->file_index, nullptr));
  }
  if (const int rc = vol_free_all(io); result == 0) result = rc;
  ar_io_close_lock_file(io);
  ar_io_dir_put(std::exchange(io->dir, nullptr));
  ar_error_move(error, &io->error);
  return result;
}

void ar_io_set_features(ar_io* io, uint32_t features) {
  io->features = features;
  if (ar_io_is_object_storage(io)) {
    io->features &= ~(AR_IO_MULTIVOLUME | AR_IO_SEPARATE_WRITE_CLASSES);
    ar_io_set_write_rate_limit(io, 0);
  }
  ar_io_set_split_size(io, io->split_size);
}

void ar_io_set_dir(ar_io* io, ar_io_dir* dir, const std::string& name, ar_mode mode) {
  KIV_ASSERT(io->dir == nullptr && io->file_index == nullptr);
  io->dir = ar_io_dir_get(dir);
  ar_io_set_features(io, dir->features);
  io->name = ar_io_is_multivolume(io) ? vol_strip_index(name) : name;
  bind(io, ar_io_path_of(io, io->name), mode);
}

int ar_io_set_file(ar_io* io, ar_mode mode, ar_io_file* file) {
  bind(io, file->path, mode);
  ar_io_file_set_log_tag(file, "io#%u", io->id);
  uint64_t size = 0;
  if (const int result = file->ops.get_file_size(file, &size, &io->error); result < 0) {
    kiv_log(KIV_LOG_ERROR, "io#%u: failed to obtain size of \"%s\" (kiv_err=%d)", io->id,
            io->path.c_str(), result);
    return ar_slot_error(result);
  }
  ar_io_set_file_vol(io, file, size, 0);
  return 0;
}

int ar_io_set_temp_file(ar_io* io, const char* folder) {
  std::array<uint8_t, 16> random;
  if (kiv_get_urandom(random.data(), random.size()).failed()) return AR_ERR_INTERNAL;
  const std::string path =
      ar_io_append_local_path(folder != nullptr ? folder : kiv_get_temp_dir(), hex_encode(random));
  ar_io_file* file = nullptr;
  const uint32_t flags = KIV_O_RDWR | KIV_O_CREAT | KIV_O_EXCL;
  if (int rc = ar_slot_error(ar_io_open_local_file(path, flags, nullptr, &file, &io->error))) {
    return rc;
  }
  static_cast<void>(kiv_co_file_unlink(path));
  io->delete_on_close = true;  // Only its cached pages are left to go.

  const int rc = ar_io_set_file(io, AR_MODE_REWRITE, file);
  if (rc != 0) file->ops.close(file, nullptr);
  return rc;
}

void ar_io_set_file_vol(ar_io* io, ar_io_file* file, uint64_t size, uint32_t index) {
  ar_vol* vol = vol_by_index(io, index);
  KIV_ASSERT(vol != nullptr && vol->file == nullptr);
  vol->file = file;
  io->file_size = io->allocated_size = vol->start + size;
}

void ar_io_set_split_size(ar_io* io, uint64_t size) {
  io->split_size = size;
  if (io->dir == nullptr) return;
  const bool is_default = size < AR_PAGE_SIZE || size >= whole_pages(AR_IO_NO_SPLIT);
  if (ar_io_is_object_storage(io)) {
    io->split_size = is_default ? AR_IO_DEFAULT_OBJECT_SIZE : whole_pages(size);
    io->write.threshold = io->split_size;
  } else {
    io->split_size = whole_pages(is_default || !ar_io_is_multivolume(io) ? AR_IO_NO_SPLIT : size);
  }
}

int ar_page_alloc(ar_io* io, std::span<ar_page*> pages) {
  const int rc = ar_page_alloc(io->cache, pages);
  if (rc != 0) {
    constexpr size_t kChunk = ar_mempool::kChunkPages;
    kiv_log(KIV_LOG_ERROR, "io#%u: failed to allocate %zu pages %u bytes each", io->id,
            (pages.size() + kChunk - 1) / kChunk * kChunk, AR_PAGE_SIZE);
  }
  return rc;
}

ar_page_ref ar_page_alloc(ar_io* io) {
  ar_page* page = nullptr;
  ar_page_alloc(io, {&page, 1});
  return ar_page_ref::adopt(page);
}

void ar_io_forget_pages(ar_io* io) { ar_page_cache_invalidate_stored(io->file_index); }

int ar_io_open_lock_file(ar_io* io, bool create, ar_error* error) {
  KIV_ASSERT(io->lock_file == nullptr);
  const uint32_t flags =
      (create ? KIV_O_CREAT : 0) | (io->mode == AR_MODE_READONLY ? 0 : KIV_O_RDWR);
  ar_io_file* file = nullptr;
  ar_error details;
  const int rc =
      ar_slot_error(io->dir->ops.open_file(io->dir, io->name + "/.lock", flags, &file, &details));
  if (rc == 0) io->lock_file = file;
  // Only the storage has that file. A copy of its objects on a disk has no writer.
  const bool is_copy = io->mode == AR_MODE_READONLY && (io->features & AR_IO_LOCAL) != 0;
  if (rc == AR_ERR_FILE_NOT_FOUND && is_copy) return 0;
  ar_error_test_and_set(error, &details);
  return rc;
}

void ar_io_close_lock_file(ar_io* io) {
  if (ar_io_file* file = std::exchange(io->lock_file, nullptr)) file->ops.close(file, nullptr);
}

int ar_io_lock_file(const ar_io* io, ar_io_file* file, ar_lock_kind kind, int level,
                    ar_error* error) {
  const int result = file->ops.lock != nullptr ? lock_patiently(file, kind, error) : 0;
  if (result >= 0) return 0;
  if (kind == AR_LOCK_NONE) {
    kiv_log(level, "io#%u: failed to unlock \"%s\" (kiv_err=%d)", io->id, file->path.c_str(),
            result);
  } else {
    kiv_log(level, "io#%u: failed to acquire %s lock on \"%s\" (kiv_err=%d)", io->id,
            ar_lock_to_string(kind), file->path.c_str(), result);
  }
  return ar_slot_error(result);
}

int ar_io_lock(ar_io* io, ar_lock_kind kind, ar_error* error) {
  if (ar_io_is_object_storage(io) && io->lock_file == nullptr) return 0;
  // The exclusive lock is tried to learn whether there are readers: failing is an answer.
  const int level = kind == AR_LOCK_EXCLUSIVE ? KIV_LOG_INFO : KIV_LOG_ERROR;
  if (io->lock_file != nullptr) return ar_io_lock_file(io, io->lock_file, kind, level, error);
  const std::shared_lock using_files(io->io_lock);
  ar_vol* first = vol_first(io);
  if (int rc = vol_open(io, first, false, error)) return rc;
  return ar_io_lock_file(io, first->file, kind, level, error);
}

int ar_io_trunc(ar_io* io, uint64_t size, ar_error* error) {
  KIV_ASSERT(size % AR_PAGE_SIZE == 0);
  if (ar_io_is_object_storage(io)) return AR_ERR_NOT_SUPPORTED;
  // Files are closed and records dropped, which a request or a sync may be using.
  const std::lock_guard alone(io->io_lock);
  ar_vol* kept = vol_find(io, size);
  if (int rc = drop_volumes_behind(io, kept, error)) return rc;
  if (int rc = vol_open(io, kept, true, error)) return rc;
  ar_io_file* file = kept->file;
  if (file->ops.trunc == nullptr) return AR_ERR_NOT_SUPPORTED;
  if (int rc = support_error(file->ops.trunc(file, size - kept->start, error))) return rc;

  kept->written = true;
  io->file_size = io->allocated_size = size;
  ar_io_forget_written(io, size, UINT64_MAX);
  ar_page_cache_invalidate_page_range(io->file_index, size, UINT64_MAX);
  return 0;
}

int ar_io_punch_hole(ar_io* io, uint64_t length, uint64_t offset, ar_error* error) {
  if (length != 0 && ar_io_is_object_storage(io)) return AR_ERR_NOT_SUPPORTED;
  const std::shared_lock using_files(io->io_lock);
  while (length != 0) {
    ar_vol* vol = vol_find(io, offset);
    const ar_vol_use use(io, vol, false, error);
    if (use.result() != 0) return use.result();
    ar_io_file* file = vol->file;
    if (file->ops.punch_holes == nullptr) return AR_ERR_NOT_SUPPORTED;
    const ar_io_range hole = {offset - vol->start, vol_io_bytes(io, length, offset)};
    ar_io_forget_written(io, offset, offset + hole.length);
    if (int rc = support_error(file->ops.punch_holes(file, {&hole, 1}, error))) return rc;
    vol->written = true;
    offset += hole.length;
    length -= hole.length;
  }
  return 0;
}

void ar_io_cancel(ar_io* io) {
  kiv_context_cancel(io->context.get());
  // Reads that were held back have waiters too.
  ar_io_read_queue_set_threshold(&io->read, 1);
}

bool error_is_write_protected(int code, const ar_io* io, const ar_error* error) {
  return could_be_write_protected(io) && code == AR_ERR_ACCESS && error != nullptr &&
         error->kind == AR_ERROR_KIND_ERRNO && error->code == EACCES;
}

void ar_io_dump(int level, const ar_io* io) {
  kiv_log(level, "io#%u: mode=%s path=%s", io->id, ar_mode_to_string(io->mode), io->path.c_str());
  ar_io_write_dump(level, io);
}

void ar_io_stats_dump(int level, const ar_io* io) {
  const ar_io_stats& stats = io->stats;
  const auto seconds = static_cast<uint32_t>((get_abs_time_ms() - io->open_time_ms) / 1000);
  kiv_log(level,
          "io#%u: time=%ud%02u:%02u:%02u total req=%" PRIu64 " (rd=%" PRIu64 " wr=%" PRIu64
          " sync=%" PRIu64 "), pgreq=%" PRIu64 " (rd=%" PRIu64 " wr=%" PRIu64 ") sync=%.1f ms",
          io->id, seconds / 86400, seconds / 3600 % 24, seconds / 60 % 60, seconds % 60,
          stats.read_requests + stats.write_requests + stats.syncs, stats.read_requests,
          stats.write_requests, stats.syncs, stats.pages_read + stats.pages_written,
          stats.pages_read, stats.pages_written, static_cast<double>(stats.sync_time_us) / 1000);
  const double useful = stats.read_ahead_pages == 0
                            ? 0
                            : 100.0 * static_cast<double>(stats.read_ahead_hits) /
                                  static_cast<double>(stats.read_ahead_pages);
  kiv_log(level,
          "io#%u: pg cache hit=%" PRIu64 " ra_hit=%" PRIu64 " ra_pages=%" PRIu64 " ra=%2.2f%%",
          io->id, stats.cache_hits, stats.read_ahead_hits, stats.read_ahead_pages, useful);
}
