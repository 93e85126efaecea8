#include "libvornik/engine/writes.h"

#include <algorithm>
#include <cinttypes>
#include <mutex>
#include <shared_mutex>
#include <utility>

#include "libkiv_io/log.h"
#include "libkiv_io/per_process.h"
#include "libvornik/engine/idle_files.h"
#include "libvornik/engine/request.h"
#include "libvornik/engine/retry.h"
#include "libvornik/engine/storage.h"
#include "libvornik/engine/volumes.h"

uint64_t& ar_io_write_queue_sz() {
  static constinit kiv::PerProcess<uint64_t> bytes;
  return bytes.get();
}

namespace {

constexpr uint64_t kGrowthStep = 128 << 20;

// The queues.

void start_writer(ar_io* io);

bool is_due(const ar_io* io, const ar_io_write_queue& queue) {
  if (queue.bytes == 0) return false;
  if (io->write.flushing) return true;
  if (ar_io_is_object_storage(io)) return queue.bytes >= io->split_size;
  return io->write.kicked || queue.bytes >= io->write.threshold;
}

ar_io_write_queue* next_due_queue(ar_io* io) {
  if (is_due(io, io->write.meta)) return &io->write.meta;
  return is_due(io, io->write.data) ? &io->write.data : nullptr;
}

ar_page* head_of(const ar_io_write_queue& queue) {
  return cd_list_first(&queue.pages, &ar_page::write_link);
}

void take_pages(ar_io* io, ar_io_write_queue& queue, ar_io_request& request) {
  ar_page* page = head_of(queue);
  if (io->write.error == 0 && ar_io_is_object_storage(io)) {
    KIV_ASSERT(page->offset % io->split_size == 0);
  } else if (io->write.error == 0 && io->mode == AR_MODE_APPEND) {
    KIV_ASSERT(page->offset == io->file_size);
  }

  const uint64_t limit = ar_io_request_limit(io, io->write.rate, page->offset);
  const uint8_t write_class = page->io_class;
  const bool mixes_classes = !(io->features & AR_IO_SEPARATE_WRITE_CLASSES);
  request.pages.reserve(std::min(queue.bytes, limit) / AR_PAGE_SIZE + 1);
  do {
    cd_list_del_init(&page->write_link);
    request.pages.push_back(page);
    page = head_of(queue);
  } while (page != nullptr && request.length() < limit && page->offset == request.end() &&
           (mixes_classes || page->io_class == write_class));
  queue.bytes -= request.length();
}

// One request.

// Of two writes of one page the later has to be the one that stays.
bool overlaps_one_under_way(const ar_io_request& request) {
  for (const ar_io_request& other :
       cd_list_items(&request.io->write.requests, &ar_io_request::link)) {
    if (other.offset() < request.end() && request.offset() < other.end()) return true;
  }
  return false;
}

int grow_file_size(ar_io_request& request, ar_vol& vol) {
  ar_io* io = request.io;
  if (io->mode != AR_MODE_REWRITE || !(io->features & AR_IO_GROW_IN_STEPS)) {
    io->file_size = std::max(io->file_size, request.end());
    return 0;
  }
  const std::lock_guard growing(vol.mutex);
  if (request.end() <= io->file_size) return 0;
  const uint64_t needed = request.end() - vol.start;
  const uint64_t rounded = (needed + kGrowthStep - 1) / kGrowthStep * kGrowthStep;
  const uint64_t size = std::max(needed, std::min(rounded, vol_max_size(io)));
  if (const int result = vol.file->ops.trunc(vol.file, size, &request.error); result < 0) {
    kiv_log(KIV_LOG_ERROR, "io#%u: failed to increase vol %u size to %" PRIu64 " kiv_err=%d",
            io->id, vol.index, size, result);
    return ar_slot_error(result);
  }
  kiv_log(AR_LOG_REQUESTS, "io#%u: increased vol %u size to %" PRIu64, io->id, vol.index, size);
  io->file_size = std::max(io->file_size, vol.start + size);
  return 0;
}

// Somebody may have copied another archive over this one. That would be destroyed by what is
// written into it, and its end would hide our commits. A new volume has a page from its making.
int check_end(ar_io_request& request, ar_vol& vol) {
  const ar_io* io = request.io;
  const bool may_tell = io->mode == AR_MODE_APPEND && (io->features & AR_IO_LOCAL) != 0 &&
                        io->dir != nullptr && !ar_io_reopen_enabled(io);
  if (!may_tell || ar_io_is_object_storage(io)) return 0;
  uint64_t size = 0;
  const int result = vol.file->ops.get_file_size(vol.file, &size, &request.error);
  if (result < 0) return ar_slot_error(result);
  const uint64_t end = request.offset() - vol.start;
  if (size == end || (end == 0 && size <= AR_PAGE_SIZE)) return 0;
  kiv_log(KIV_LOG_ERROR,
          "io#%u: \"%s\" was changed by somebody else: its size is %" PRIu64 " and not %" PRIu64,
          io->id, vol.file->path.c_str(), size, end);
  return AR_ERR_CHANGED;
}

int error_of_short_write(const ar_io_request& request, int count) {
  const ar_io* io = request.io;
  const bool reopening = static_cast<bool>(io->retry.coroutine);
  const int error = reopening ? io->retry.cause : AR_ERR_NO_SPACE;
  kiv_log(KIV_LOG_WARNING,
          "io#%u: partial write %d/%u to %" PRIu64 "%s result replaced with %s error=%d", io->id,
          count, request.length(), request.offset(), vol2str(io, request.offset()).c_str(),
          reopening ? "retry" : "out of space", error);
  return error;
}

bool is_writer(const ar_io* io) { return io->write.coroutine.get() == kiv_current_co(); }

int write_to(ar_io_request& request, ar_vol& vol) {
  ar_io* io = request.io;
  if (int rc = check_end(request, vol)) return rc;
  if (int rc = grow_file_size(request, vol)) return rc;
  vol.written = true;
  // In rewrite mode a new coroutine goes on with the queues. In append mode this one does, so that
  // nothing overtakes a request, not even while it is retried.
  if (io->mode == AR_MODE_REWRITE && is_writer(io)) {
    io->write.coroutine.reset();
    start_writer(io);
  }

  io->write.rate.started(get_abs_time_ms());
  const int result = ar_io_request_transfer(request, vol);
  io->write.rate.finished(request.length(), get_abs_time_ms());
  if (result < 0) return result;
  if (result != static_cast<int>(request.length())) return error_of_short_write(request, result);
  ar_io_record_written(request);
  return result;
}

void write_next(ar_io* io, ar_io_write_queue& queue) {
  ar_io_write_state& write = io->write;
  vol_preallocate(io, write.queued_end);
  ar_io_request request(io, true);
  take_pages(io, queue, request);
  if (write.data.bytes + write.meta.bytes == 0) {
    write.kicked = false;
    write.queued_end = 0;
  }
  const uint32_t length = request.length();
  write.in_flight += length;
  ++io->stats.write_requests;

  while (overlaps_one_under_way(request)) kiv_co_waitqueue_wait(write.progress);
  cd_list_add_tail(&request.link, &write.requests);
  const int result =
      ar_io_request_run(request, [&](ar_vol& vol) { return write_to(request, vol); });
  cd_list_del(&request.link);

  // A short write is only taken for a full disk; a later failure may tell what it really was.
  if (result < 0 && (write.error == 0 || write.error == AR_ERR_NO_SPACE)) write.error = result;
  if (result < 0) write.lost.push_back({request.offset(), length});
  ar_io_request_complete(request, result);
  write.in_flight -= length;
  ar_io_write_queue_sz() -= length;
  kiv_co_waitqueue_wakeup_all(write.progress);
  if (write.done) write.done();
}

int ar_io_write_co(ar_io* io) {
  while (is_writer(io)) {
    if (ar_io_write_queue* queue = next_due_queue(io)) {
      write_next(io, *queue);
    } else {
      io->write.coroutine.reset();
    }
  }
  return 0;
}

void start_writer(ar_io* io) {
  if (io->write.coroutine || next_due_queue(io) == nullptr) return;
  io->write.coroutine = kiv_co_create(io->context.get(), [io] { return ar_io_write_co(io); });
  kiv_co_set_name(*io->write.coroutine, "write.co ar_io=%p(%s)", static_cast<void*>(io),
                  io->path.c_str());
}

// Syncing.

int sync_volume(ar_io* io, ar_vol& vol, uint32_t flags, ar_error* error) {
  if (int rc = std::exchange(vol.sync_error, 0)) return rc;
  const ar_vol_use use(io, &vol, false, error);
  if (use.result() != 0) return use.result();
  // Before the call: a hole that is punched meanwhile is for the next sync.
  vol.written = false;
  const int rc = vol.file->ops.sync ? ar_slot_error(vol.file->ops.sync(vol.file, flags, error)) : 0;
  if (rc != 0) vol.written = true;
  vol.synced = true;
  return rc;
}

int sync_storage(ar_io* io, uint32_t flags, ar_error* error) {
  const std::shared_lock using_files(io->io_lock);
  if (io->retry.failure != 0) return io->retry.failure;
  ar_error_init(error);
  for (auto& [start, vol] : io->volumes) {
    if (!vol.written) continue;
    if (int rc = sync_volume(io, vol, flags, error)) return rc;
  }
  // Only a sync takes the mark away: another caller's flush may still be under way when this ends.
  if (std::exchange(io->write.names_changed, false)) {
    if (int rc = ar_io_sync_dir(io, error)) return rc;
  }
  return 0;
}

int sync_with_retries(ar_io* io, uint32_t flags) {
  const kiv_co_ctx_scope cancelable(io->context.get());
  ar_error details;
  while (int rc = sync_storage(io, flags, &details)) {
    rc = retry_sync(io, rc);
    if (rc == 0) continue;
    ar_error_test_and_set(&io->error, &details);
    return rc;
  }
  return 0;
}

int write_and_sync(ar_io* io, uint32_t flags) {
  ar_io_write_state& write = io->write;
  KIV_ASSERT(!write.flushing);
  if (write.error != 0) return write.error;
  kiv_log(KIV_LOG_TRACE, "io#%u: data sync (file size %" PRIu64 "/allocated %" PRIu64 ")", io->id,
          io->file_size, io->allocated_size);
  const uint64_t began = get_abs_time_us();
  write.flushing = true;
  ++io->stats.syncs;

  ar_io_write_queue_wait_empty(io);
  // Once a page is lost, nothing that the files' syncs say can make up for it.
  if (write.error == 0) {
    if (int rc = sync_with_retries(io, flags)) write.error = rc;
  }
  if (write.error == 0) write.error = ar_io_check_samples(io);

  kiv_log(write.error != 0 ? KIV_LOG_ERROR : AR_LOG_REQUESTS, "io#%u: sync result %d", io->id,
          write.error);
  write.flushing = false;
  io->stats.sync_time_us += get_abs_time_us() - began;
  return write.error;
}

}  // namespace

int ar_page_write(ar_io* io, uint8_t write_class, ar_page* page) {
  ar_io_write_state& write = io->write;
  KIV_ASSERT(!write.flushing);
  if (write.error != 0) {
    ar_page_set_error(page, write.error);
    return write.error;
  }

  ar_page_cache_io_start(io->file_index, page, true);
  page->io_class = write_class;
  ++io->stats.pages_written;
  ar_io_write_queue_sz() += AR_PAGE_SIZE;
  write.queued_end = std::max(write.queued_end, page->offset + AR_PAGE_SIZE);

  ar_io_write_queue& queue = page->offset >= io->data_area_start ? write.data : write.meta;
  cd_list_add_tail(&ar_page_get(page)->write_link, &queue.pages);
  queue.bytes += AR_PAGE_SIZE;
  start_writer(io);
  return 0;
}

int ar_io_write_sync_ex(ar_io* io, uint32_t flags) {
  const int result = write_and_sync(io, flags);
  if (result == 0) io->retry.written.clear();
  return result;
}

int ar_io_write_barrier(ar_io* io) {
  if (ar_io_is_object_storage(io)) return 0;
  const bool needs_sync = io->mode == AR_MODE_REWRITE || (io->features & AR_IO_LOCAL) != 0;
  return needs_sync ? write_and_sync(io, 0) : 0;
}

int ar_io_sync_dir(ar_io* io, ar_error* error) {
  if (io->dir == nullptr || io->dir->ops.sync == nullptr) return 0;
  const int rc = ar_slot_error(ar_idle_files_make_room(
      error, [io](ar_error* details) { return io->dir->ops.sync(io->dir, details); }));
  if (rc != 0) io->write.names_changed = true;
  return rc;
}

void ar_io_write_kick(ar_io* io) {
  io->write.kicked = io->write.data.bytes + io->write.meta.bytes != 0;
  start_writer(io);
}

uint64_t ar_io_write_waiting_bytes(const ar_io* io) {
  if (!ar_io_is_object_storage(io) || io->write.flushing) return 0;
  return io->write.data.bytes % io->split_size + io->write.meta.bytes % io->split_size;
}

bool ar_io_write_is_starving(const ar_io* io) {
  return !io->write.flushing && !is_due(io, io->write.data) && !is_due(io, io->write.meta);
}

void ar_io_write_queue_wait_empty(ar_io* io) {
  while (ar_io_write_pending_bytes(io) != ar_io_write_waiting_bytes(io)) {
    ar_io_write_kick(io);
    kiv_co_waitqueue_wait(io->write.progress);
  }
}

void ar_io_write_queue_fini(ar_io* io) {
  KIV_ASSERT(!io->write.flushing);
  io->write.flushing = true;
  ar_io_write_queue_wait_empty(io);
}

void ar_io_set_write_rate_limit(ar_io* io, uint32_t rate) {
  ar_io_set_rate(io, io->write.rate, "write", ar_io_is_object_storage(io) ? 0 : rate);
}

void ar_io_set_write_rate_percent(ar_io* io, uint32_t percent) {
  KIV_ASSERT(percent < 100);
  io->write.rate.set_percent(ar_io_is_object_storage(io) ? 0 : percent);
}

void ar_io_write_dump(int level, const ar_io* io) {
  kiv_log(level,
          "io#%u: write.queue=%" PRIu64 ", write.meta_queue=%" PRIu64 ", write.in_progress=%" PRIu64
          ", read.queue=%zu, file_sz=%" PRIu64 " (alloced %" PRIu64 "), meta_area_end=%#" PRIx64
          ", write.error=%d",
          io->id, io->write.data.bytes, io->write.meta.bytes, io->write.in_flight,
          io->read.queued() * AR_PAGE_SIZE, io->file_size, io->allocated_size, io->meta_area_end,
          io->write.error);
}
