#include "libvornik/engine/request.h"

#include <algorithm>
#include <cinttypes>
#include <cstring>
#include <functional>
#include <optional>
#include <shared_mutex>
#include <string_view>

#include "libkiv_io/log.h"
#include "libvornik/engine/retry.h"
#include "libvornik/engine/storage.h"
#include "libvornik/engine/volumes.h"

namespace {

std::vector<iovec> pieces_of(const ar_io_request& request) {
  std::vector<iovec> pieces;
  pieces.reserve(request.pages.size());
  for (const ar_page* page : request.pages) pieces.push_back({page->data, AR_PAGE_SIZE});
  return pieces;
}

std::unique_ptr<uint8_t[]> bounce_buffer(const ar_io_request& request) {
  return std::unique_ptr<uint8_t[]>(new uint8_t[request.length()]);
}

int read_pages(ar_io_request& request, ar_io_file* file, uint64_t at) {
  if (file->ops.preadv) return file->ops.preadv(file, pieces_of(request), at, &request.error);
  if (request.pages.size() == 1) {
    return file->ops.pread(file, request.pages[0]->data, AR_PAGE_SIZE, at, &request.error);
  }
  const auto buffer = bounce_buffer(request);
  const int count = file->ops.pread(file, buffer.get(), request.length(), at, &request.error);
  const uint32_t got = count > 0 ? std::min(static_cast<uint32_t>(count), request.length()) : 0;
  for (uint32_t done = 0; done < got; done += AR_PAGE_SIZE) {
    std::memcpy(request.pages[done / AR_PAGE_SIZE]->data, &buffer[done],
                std::min(got - done, AR_PAGE_SIZE));
  }
  return count;
}

int write_pages(ar_io_request& request, ar_io_file* file, uint64_t at) {
  const uint8_t write_class = request.pages[0]->io_class;
  if (file->ops.pwritev) {
    return file->ops.pwritev(file, write_class, pieces_of(request), at, &request.error);
  }
  if (file->ops.pwrite == nullptr) return -KIV_ERR_READ_ONLY;
  const uint8_t* bytes = request.pages[0]->data;
  std::unique_ptr<uint8_t[]> buffer;
  if (request.pages.size() > 1) {
    buffer = bounce_buffer(request);
    for (size_t i = 0; i < request.pages.size(); ++i) {
      std::memcpy(&buffer[i * AR_PAGE_SIZE], request.pages[i]->data, AR_PAGE_SIZE);
    }
    bytes = buffer.get();
  }
  return file->ops.pwrite(file, write_class, bytes, request.length(), at, &request.error);
}

size_t digest(const ar_io_request& request) {
  size_t sum = 0;
  for (const ar_page* page : request.pages) {
    const auto* bytes = reinterpret_cast<const char*>(page->data);
    sum = sum * 31 + std::hash<std::string_view>()({bytes, AR_PAGE_SIZE});
  }
  return sum;
}

int attempt(ar_io_request& request, const std::function<int(ar_vol&)>& transfer) {
  ar_io* io = request.io;
  const std::shared_lock using_files(io->io_lock);
  const ar_timed_scope busy(request.write ? io->write.busy : io->read.busy);
  if (io->retry.failure != 0) return io->retry.failure;
  (request.write ? io->write.rate : io->read.rate).wait(request.length());
  if (request.write && io->write.error != 0) return io->write.error;

  ar_error_init(&request.error);
  std::unique_ptr<ar_vol> object;
  if (ar_io_is_object_storage(io)) object = vol_alloc_objstor(io, request.offset());
  ar_vol* vol = object ? object.get() : vol_find(io, request.offset());
  int result = 0;
  {
    const ar_vol_use use(io, vol, request.write, &request.error);
    result = use.result() == 0 ? transfer(*vol) : use.result();
  }
  if (object) vol_put(io, std::move(object));
  return result;
}

}  // namespace

uint64_t ar_io_request_limit(const ar_io* io, const ar_rate_shaper& rate, uint64_t offset) {
  return vol_io_bytes(io, ar_io_is_object_storage(io) ? INT32_MAX : rate.max_request(), offset);
}

int ar_io_request_run(ar_io_request& request, const std::function<int(ar_vol&)>& transfer) {
  for (;;) {
    const int result = attempt(request, transfer);
    if (result >= 0) request.io->retry.pages_moved += request.pages.size();
    if (result >= 0 || !retry_req(request, result)) return result;
  }
}

int ar_io_request_transfer(ar_io_request& request, ar_vol& vol) {
  const uint64_t at = request.offset() - vol.start;
  const int result =
      request.write ? write_pages(request, vol.file, at) : read_pages(request, vol.file, at);
  return result < 0 ? ar_slot_error(result) : result;
}

// Writers change the file too, so a change only asks for a look. It cannot tell whether another
// archive came and went before or behind it. But what the archive needs stays as it is, so the
// pages count once they were the same before a look and after it, or were read between a look and
// no change.
int ar_io_request_read_own(ar_io_request& request, ar_vol& vol) {
  const ar_io* io = request.io;
  for (std::optional<size_t> before;;) {
    const uint64_t version = vol.checked_version;
    const int result = ar_io_request_transfer(request, vol);
    if (result < 0 || vol.file->version == version || !io->check_owner) return result;
    const uint64_t looked_at = vol.file->version;
    if (const int rc = io->check_owner(vol)) return rc;
    vol.checked_version = std::max(vol.checked_version, looked_at);
    const size_t read = digest(request);
    if (before == read) return result;
    before = read;
  }
}

void ar_io_request_complete(ar_io_request& request, int result) {
  ar_io* io = request.io;
  if (result >= 0) {
    kiv_log(AR_LOG_REQUESTS, "io#%u: done %s %u at offs %" PRIu64 "%s", io->id, request.kind(),
            request.length(), request.offset(), vol2str(io, request.offset()).c_str());
  } else {
    // Reading ahead may run into what was never written. That is nobody's failure.
    const bool matters =
        !std::all_of(request.pages.begin(), request.pages.end(), ar_page_is_speculative);
    kiv_log(matters ? KIV_LOG_ERROR : AR_LOG_REQUESTS, "io#%u: %s %u err %d, offs %" PRIu64 "%s",
            io->id, request.kind(), request.length(), result, request.offset(),
            vol2str(io, request.offset()).c_str());
    if (matters) ar_error_test_and_set(&io->error, &request.error);
  }

  for (ar_page* page : request.pages) {
    if (result < 0) ar_page_set_error(page, result);
    // The next one who asks for a page that could not be read has it read again: the storage may
    // have recovered, and a cancellation is nothing to other engines. Damage stays, and so does a
    // lock that is lost: what the storage shows without it may be another commit's.
    const bool may_recover =
        result < 0 && result != AR_ERR_LOCKED && (!request.write || result == AR_ERR_CANCELED);
    if (page->error != 0 && (may_recover || ar_page_is_speculative(page))) {
      ar_page_cache_invalidate_page(page);
    }
    ar_page_cache_io_done(page);
    if (!kiv_co_waitqueue_empty(page->waiters)) kiv_co_waitqueue_wakeup_all(page->waiters);
    ar_page_put(page);
  }
  request.pages.clear();
}

void ar_io_set_rate(const ar_io* io, ar_rate_shaper& shaper, const char* kind, uint32_t rate) {
  const bool changes = shaper.rate() != rate;
  shaper.set_rate(rate);
  if (!changes) return;
  kiv_log(KIV_LOG_INFO, "ar#%u: set max %s req size %u rate=%u B/s", io->id, kind,
          shaper.max_request(), rate);
}
