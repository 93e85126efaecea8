#include "libvornik/engine/retry.h"

#include <algorithm>
#include <cinttypes>
#include <mutex>
#include <shared_mutex>
#include <span>
#include <string>

#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libvornik/engine/storage.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/local.h"

namespace {

constexpr uint32_t kPausesMs[] = {3'000, 5'000, 10'000, 20'000, 60'000, 300'000};

bool ar_io_page_crc_cmp(const ar_written_page& a, const ar_written_page& b) {
  return a.offset < b.offset;
}

// Sorts by offset, and of several writes of one page keeps the last.
void keep_last_writes(std::vector<ar_written_page>& pages) {
  std::reverse(pages.begin(), pages.end());
  std::stable_sort(pages.begin(), pages.end(), ar_io_page_crc_cmp);
  const auto same = [](const auto& a, const auto& b) { return a.offset == b.offset; };
  pages.erase(std::unique(pages.begin(), pages.end(), same), pages.end());
}

// The first pages that one read can fetch.
std::span<const ar_written_page> first_run(ar_io* io, std::span<const ar_written_page> pages) {
  const uint64_t limit = vol_io_bytes(io, AR_IO_MAX_REQUEST, pages[0].offset) / AR_PAGE_SIZE;
  size_t count = 1;
  while (count < pages.size() && count < limit &&
         pages[count].offset == pages[count - 1].offset + AR_PAGE_SIZE) {
    ++count;
  }
  return pages.first(count);
}

// What a copy takes away when it is put back was written one after the other, so samples from all
// times tell of it. The first one stays.
constexpr size_t kMostSamples = 128;

void thin_out(std::vector<ar_written_page>& samples) {
  size_t place = 0;
  std::erase_if(samples, [&place](const ar_written_page&) { return place++ % 2 != 0; });
}

int read_back(ar_io* io, ar_vol* vol, uint64_t offset, std::span<uint8_t> bytes) {
  const std::string page = kiv_format("io#%u: unable to verify page %" PRIu64 "%s", io->id, offset,
                                      vol2str(io, offset).c_str());
  const ar_vol_use use(io, vol, false, &io->retry.error);
  if (const int rc = use.result()) {
    kiv_log(KIV_LOG_ERROR, "%s in vol %u: open failed %d %s", page.c_str(), vol->index, rc,
            ar_strerror(rc));
    return rc;
  }
  ar_io_file* file = vol->file;
  const uint64_t at = offset - vol->start;
  const auto length = static_cast<uint32_t>(bytes.size());
  const int count = file->ops.pread(file, bytes.data(), length, at, &io->retry.error);
  if (count == static_cast<int>(length)) return 0;
  if (count < 0) {
    kiv_log(KIV_LOG_ERROR, "%s: read failed %d %s", page.c_str(), count, kiv_strerror(count));
    return AR_ERR_IO;
  }
  uint64_t size = 0;
  file->ops.get_file_size(file, &size, &io->retry.error);
  kiv_log(KIV_LOG_ERROR, "%s: incomplete read %d/%u, file size %" PRIu64 "%s", page.c_str(), count,
          length, size, size < at + length ? " is less than read size, tail is truncated" : "");
  return AR_ERR_CHANGED;
}

int check_run(ar_io* io, std::span<const ar_written_page> run, std::vector<uint8_t>& bytes) {
  const uint64_t start = run[0].offset;
  bytes.resize(run.size() * AR_PAGE_SIZE);
  std::unique_ptr<ar_vol> object;
  if (ar_io_is_object_storage(io)) object = vol_alloc_objstor(io, start);
  const int rc = read_back(io, object ? object.get() : vol_find(io, start), start, bytes);
  if (object) vol_put(io, std::move(object));
  if (rc != 0) return rc;

  for (const ar_written_page& page : run) {
    const uint32_t crc = get_page_crc(&bytes[page.offset - start]).computed;
    if (crc == page.crc) continue;
    kiv_log(KIV_LOG_ERROR, "io#%u: page %" PRIu64 "%s verification failed: crc %08x must be %08x",
            io->id, page.offset, vol2str(io, page.offset).c_str(), crc, page.crc);
    return AR_ERR_CHANGED;
  }
  return 0;
}

// The record stays: until a sync, the next failure can still lose these pages.
int check_recently_written_pages(ar_io* io) {
  if (io->retry.written.empty()) return 0;
  keep_last_writes(io->retry.written);
  std::vector<uint8_t> bytes;
  for (std::span<const ar_written_page> rest = io->retry.written; !rest.empty();) {
    const auto run = first_run(io, rest);
    if (int rc = check_run(io, run, bytes)) return rc;
    rest = rest.subspan(run.size());
  }
  kiv_log(KIV_LOG_INFO, "io#%u: reopen: successfully validated %zu pages", io->id,
          io->retry.written.size());
  return 0;
}

// `relock`: volume 0 was open, and its lock is the one that keeps others from the archive.
int reopen(ar_io* io, bool relock) {
  if (int rc = ar_io_is_canceled(io)) return rc;
  ar_error_init(&io->retry.error);
  if (int rc = ar_slot_error(ar_io_dir_local_retry(io->dir, &io->retry.error))) return rc;

  int rc = io->retry.check ? io->retry.check() : 0;
  if (rc == 0 && relock) rc = vol_open(io, vol_first(io), false, &io->retry.error);
  if (rc == 0) rc = check_recently_written_pages(io);
  if (rc != 0) vol_close_all(io);
  return rc;
}

int do_reopen(ar_io* io) {
  ar_io_retry_state& retry = io->retry;
  const bool relock = vol_first(io)->file != nullptr;
  vol_close_all(io);
  const uint64_t deadline = get_abs_time_ms() + retry.timeout_ms;
  kiv_log(KIV_LOG_INFO, "io#%u: reopen: started, timeout %u, previous error %d", io->id,
          retry.timeout_ms, retry.last_cause);

  for (size_t attempt = 0;; ++attempt) {
    const int rc = reopen(io, relock);
    if (rc == 0) break;
    const uint64_t left = get_elapsed_time(deadline, get_abs_time_ms());
    // A process that is terminating has no pauses any more.
    if (left == 0 || !is_retryable_error(rc) || kiv_co_ctx_is_canceled()) {
      kiv_log(KIV_LOG_ERROR, "io#%u: reopen failed (time left %" PRIu64 "/%ums): %d (%s)", io->id,
              left, retry.timeout_ms, rc, ar_strerror(rc));
      return rc;
    }
    const auto pause = static_cast<uint32_t>(
        std::min<uint64_t>(left, kPausesMs[std::min(attempt, std::size(kPausesMs) - 1)]));
    kiv_log(KIV_LOG_WARNING, "io#%u: reopen failed, wait %u/%" PRIu64 "ms before retry: %d (%s)",
            io->id, pause, left, rc, ar_strerror(rc));
    static_cast<void>(kiv_co_io_wait_cancelable(pause));
  }
  kiv_log(KIV_LOG_INFO, "io#%u: reopen: successful", io->id);
  retry.last_cause = retry.cause;
  retry.last_pages_moved = retry.pages_moved;
  return 0;
}

void reopen_co(ar_io* io, const std::string& failed_call) {
  ar_io_retry_state& retry = io->retry;
  kiv_log(KIV_LOG_DEBUG, "io#%u: reopen: waiting for I/O to finish", io->id);
  const std::lock_guard alone(io->io_lock);
  kiv_log(KIV_LOG_INFO, "io#%u: reopen: %s failed with err %d", io->id, failed_call.c_str(),
          retry.cause);
  if (retry.cause == retry.last_cause && retry.last_pages_moved == retry.pages_moved) {
    kiv_log(KIV_LOG_ERROR, "io#%u: reopen: no progress since last error", io->id);
    retry.failure = retry.cause;
  } else {
    retry.failure = do_reopen(io);
  }
  retry.coroutine.reset();
}

// Whether the storage service has refused the read because the lock of its file has lapsed. A
// writer cannot take it again: what it has appended since its last commit may be gone.
bool can_lock_again(const ar_io_request& request) {
  const ar_io* io = request.io;
  const bool has_lapsed =
      request.error.kind == AR_ERROR_KIND_KIV && request.error.code == -KIV_ERR_WRONG_LOCK_ID;
  return has_lapsed && io->mode == AR_MODE_READONLY && io->dir != nullptr &&
         !ar_io_is_object_storage(io) && ar_io_is_canceled(io) == 0 && io->retry.failure == 0;
}

// Calls that fail together share one reopen.
void await_reopen(ar_io* io, int code, const std::string& failed_call) {
  if (!io->retry.coroutine) {
    io->retry.cause = code;
    io->retry.coroutine = kiv_co_create(io->context.get(), [io, failed_call] {
      reopen_co(io, failed_call);
      return 0;
    });
  }
  kiv_co_join(io->retry.coroutine);
}

}  // namespace

bool is_retryable_error(int code) {
  return code != AR_ERR_CHANGED && code != AR_ERR_CANCELED && code != AR_ERR_NO_SPACE;
}

bool can_retry(const ar_io* io, int code) {
  return ar_io_is_canceled(io) == 0 && ar_io_reopen_enabled(io) && io->retry.failure == 0 &&
         io->write.error == 0 && is_retryable_error(code);
}

bool retry_req(const ar_io_request& request, int code) {
  ar_io* io = request.io;
  if (!can_retry(io, code) && !can_lock_again(request)) return false;
  // A write that failed may have left anything there, and is about to be repeated.
  if (request.write) ar_io_forget_written(io, request.offset(), request.end());
  await_reopen(io, code,
               kiv_format("%s %" PRIu64 ":%u%s", request.kind(), request.offset(), request.length(),
                          vol2str(io, request.offset()).c_str()));
  return true;
}

int retry_sync(ar_io* io, int code) {
  if (!can_retry(io, code)) return code;
  await_reopen(io, code, "sync");
  return io->retry.failure;
}

void ar_io_record_written(const ar_io_request& request) {
  ar_io* io = request.io;
  const auto record = [io](const ar_page* page) {
    io->retry.written.push_back({page->offset, ar_page_stored_crc(page->data)});
  };
  if (ar_io_reopen_enabled(io)) {
    std::ranges::for_each(request.pages, record);
    return;
  }
  if ((io->features & AR_IO_LOCAL) == 0 || ar_io_is_object_storage(io)) return;
  ar_io_forget_written(io, request.offset(), request.end());
  if (io->retry.written.size() >= kMostSamples) thin_out(io->retry.written);
  record(request.pages.front());
  if (request.pages.size() > 1) record(request.pages.back());
}

int ar_io_check_samples(ar_io* io) {
  if (ar_io_reopen_enabled(io)) return 0;
  const std::shared_lock using_files(io->io_lock);
  const std::vector<ar_written_page> samples = io->retry.written;
  std::vector<uint8_t> bytes;
  for (const ar_written_page& page : samples) {
    if (int rc = check_run(io, {&page, 1}, bytes)) return rc;
  }
  return 0;
}

void ar_io_forget_written(ar_io* io, uint64_t from, uint64_t to) {
  std::erase_if(io->retry.written, [=](const ar_written_page& page) {
    return page.offset + AR_PAGE_SIZE > from && page.offset < to;
  });
}
