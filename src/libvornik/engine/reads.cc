#include "libvornik/engine/reads.h"

#include <algorithm>
#include <cinttypes>

#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "libvornik/engine/page_dump.h"
#include "libvornik/engine/request.h"
#include "libvornik/engine/storage.h"
#include "libvornik/engine/volumes.h"

namespace {

constexpr size_t kFlows = 8;
constexpr uint64_t kFirstWindow = (128 << 10) - AR_PAGE_SIZE;
constexpr uint64_t kLaterWindow = 256 << 10;
constexpr size_t kRuns = 16;  // A look-up may go on with one in each level of its tree.
constexpr uint64_t kLongRun = 32 << 10;
constexpr uint64_t kLongRunOfSegments = 320 << 10;
constexpr uint32_t kLeastForWorker = 384 << 10;
constexpr uint32_t kFeederPatienceMs = 1000;

// The queue.

void start_reader(ar_io_read_queue* queue);

bool is_due(const ar_io_read_queue* queue) {
  return queue->queued() * uint64_t{AR_PAGE_SIZE} >= queue->threshold;
}

void begin_round(ar_io_read_queue* queue) {
  queue->round.swap(queue->arrived);
  std::sort(queue->round.begin(), queue->round.end(),
            [](const ar_page* a, const ar_page* b) { return a->offset > b->offset; });
}

void take_pages(ar_io_read_queue* queue, ar_io_request& request) {
  std::vector<ar_page*>& round = queue->round;
  if (round.empty()) begin_round(queue);
  const uint64_t limit = ar_io_request_limit(queue->io, queue->rate, round.back()->offset);
  request.pages.reserve(std::min<uint64_t>(round.size(), limit / AR_PAGE_SIZE + 1));
  do {
    request.pages.push_back(round.back());
    round.pop_back();
  } while (!round.empty() && request.length() < limit && round.back()->offset == request.end());
}

void fail_pages_behind(const ar_io_request& request, uint32_t count) {
  const ar_io* io = request.io;
  for (size_t i = count / AR_PAGE_SIZE; i < request.pages.size(); ++i) {
    ar_page* page = request.pages[i];
    kiv_log(page->refcnt == 1 ? AR_LOG_REQUESTS : KIV_LOG_ERROR,
            "io#%u: %s page read at %" PRIu64 "%s, file size %" PRIu64 " (allocated %" PRIu64 ")",
            io->id, i * AR_PAGE_SIZE < count ? "partial" : "beyond eof", page->offset,
            vol2str(io, page->offset).c_str(), io->file_size, io->allocated_size);
    ar_page_set_error(page, AR_ERR_CORRUPTED);
  }
}

// Spares the event loop the sums of a long request. A page that is not plainly good is left to
// `ar_page_parse_header`, which repairs it or tells.
void verify_on_worker(const ar_io_request& request, uint32_t count) {
  if (count < kLeastForWorker) return;
  std::vector<const uint8_t*> pages(std::min(count, request.length()) / AR_PAGE_SIZE);
  for (size_t i = 0; i < pages.size(); ++i) pages[i] = request.pages[i]->data;
  std::vector<uint8_t> types(pages.size());
  on_worker(kiv_pool::io, [&] {
    std::transform(pages.begin(), pages.end(), types.begin(), ar_page_type_if_intact);
  });
  for (size_t i = 0; i < types.size(); ++i) request.pages[i]->type = types[i];
}

bool is_reader(const ar_io_read_queue* queue) { return queue->coroutine.get() == kiv_current_co(); }

void read_next(ar_io_read_queue* queue) {
  ar_io* io = queue->io;
  ar_io_request request(io, false);
  take_pages(queue, request);
  const uint32_t length = request.length();
  queue->in_flight += length;
  ++io->stats.read_requests;

  const int result = ar_io_request_run(request, [&](ar_vol& vol) {
    // This coroutine stays with its request, and a new one goes on with the queue.
    if (!(io->features & AR_IO_SERIAL_READS) && is_reader(queue)) {
      queue->coroutine.reset();
      start_reader(queue);
    }
    return ar_io_request_read_own(request, vol);
  });
  if (result >= 0) {
    verify_on_worker(request, static_cast<uint32_t>(result));
    fail_pages_behind(request, static_cast<uint32_t>(result));
  }
  ar_io_request_complete(request, result);

  queue->in_flight -= length;
  if (queue->in_flight == 0) kiv_co_waitqueue_wakeup_all(queue->idle);
}

int ar_io_read_co(ar_io_read_queue* queue) {
  while (is_reader(queue) && is_due(queue)) read_next(queue);
  if (is_reader(queue)) queue->coroutine.reset();
  return 0;
}

void start_reader(ar_io_read_queue* queue) {
  if (queue->coroutine || !is_due(queue)) return;
  ar_io* io = queue->io;
  queue->coroutine = kiv_co_create(io->context.get(), [queue] { return ar_io_read_co(queue); });
  kiv_co_set_name(*queue->coroutine, "read for ar_io=%p(%s)", static_cast<void*>(io),
                  io->path.c_str());
}

void ar_io_schedule_read(ar_io_read_queue* queue, ar_page* page) {
  ar_page_cache_io_start(queue->io->file_index, page, false);
  page->reader = queue->io;
  ++queue->io->stats.pages_read;
  queue->arrived.push_back(ar_page_get(page));
  start_reader(queue);
}

// Reading ahead.

// Queues the flow's stretch, as far as it lies in the file and in the volume of `trigger` and up to
// the first page that is cached.
void read_ahead(ar_io_read_queue* queue, ar_read_flow& flow, uint64_t trigger, uint64_t window) {
  ar_io* io = queue->io;
  flow.ahead = flow.end;
  if (ar_io_is_canceled(io) != 0 || flow.ahead >= io->file_size) return;
  const uint64_t wanted = flow.ahead + std::min(window, io->file_size - flow.ahead);
  const uint64_t limit = trigger + vol_io_bytes(io, wanted - trigger, trigger);

  for (; flow.end + AR_PAGE_SIZE <= limit; flow.end += AR_PAGE_SIZE) {
    if (ar_page_cache_present(io->file_index, flow.end)) return;
    const ar_page_ref page = ar_page_alloc(io);
    if (!page) return;
    page->offset = flow.end;
    page->flags |= PG_READ_AHEAD;
    ++io->stats.read_ahead_pages;
    ar_io_schedule_read(queue, page.get());
  }
}

void start_flow(ar_io_read_queue* queue, uint64_t offset) {
  if (queue->flows.size() == kFlows) queue->flows.pop_back();
  queue->flows.insert(queue->flows.begin(), {.start = offset, .end = offset + AR_PAGE_SIZE});
  read_ahead(queue, queue->flows.front(), offset, kFirstWindow);
}

// Adds the page to the run that it continues, or begins one with it. True if the run is long.
bool continues_long_run(ar_io_read_queue* queue, uint64_t offset, uint8_t flags) {
  std::vector<ar_read_run>& runs = queue->runs;
  const auto is_next = [&](const ar_read_run& each) {
    // A page that was cached before does not end a run.
    return each.end == offset || (each.end + AR_PAGE_SIZE == offset &&
                                  ar_page_cache_present(queue->io->file_index, each.end));
  };
  auto run = std::find_if(runs.begin(), runs.end(), is_next);
  if (run == runs.end()) {
    if (runs.size() == kRuns) runs.pop_back();
    run = runs.insert(runs.end(), {.start = offset});
  }
  run->end = offset + AR_PAGE_SIZE;
  std::rotate(runs.begin(), run, run + 1);
  const bool is_segment = (flags & AR_READ_SEGMENT) == AR_READ_SEGMENT;
  return runs.front().end - runs.front().start >= (is_segment ? kLongRunOfSegments : kLongRun);
}

void ar_page_cache_read_hit(ar_io_read_queue* queue, ar_page* page, uint8_t flags) {
  ++queue->io->stats.cache_hits;
  if (!(page->flags & PG_READ_AHEAD)) return;
  const bool is_first_hit = !(page->flags & PG_RA_HIT);
  if (is_first_hit) {
    ++queue->io->stats.read_ahead_hits;
    page->flags |= PG_RA_HIT;
    page->io_class = flags;
  }
  if (flags & AR_READ_SCATTERED &&
      !(is_first_hit && continues_long_run(queue, page->offset, flags))) {
    return;
  }

  std::vector<ar_read_flow>& flows = queue->flows;
  const auto flow = std::find_if(flows.begin(), flows.end(), [page](const ar_read_flow& each) {
    return each.ahead <= page->offset && page->offset <= each.end;
  });
  if (flow == flows.end()) return;
  std::rotate(flows.begin(), flow, flow + 1);
  read_ahead(queue, flows.front(), page->offset, kLaterWindow);
}

ar_page_ref failed_page(ar_io* io, uint64_t offset, int error) {
  ar_page_ref page = ar_page_alloc_shrinked(io);
  page->offset = offset;
  ar_page_set_error(page.get(), error);
  return page;
}

// The cache may have let such a page go, and the storage has nothing there, or an older page.
bool is_lost(const ar_io* io, uint64_t offset) {
  return std::any_of(
      io->write.lost.begin(), io->write.lost.end(),
      [offset](const ar_io_range& range) { return offset - range.offset < range.length; });
}

ar_page_ref ar_page_cache_read(ar_io_read_queue* queue, uint64_t offset, uint8_t flags) {
  ar_io* io = queue->io;
  kiv_log(AR_LOG_REQUESTS, "io#%u: ar_page_cache_read: offs=%" PRIu64 "%s", io->id, offset,
          vol2str(io, offset).c_str());
  if (int rc = ar_io_is_canceled(io)) return failed_page(io, offset, rc);
  // Offsets come from the archive's own pages, which may be damaged.
  if (offset % AR_PAGE_SIZE != 0 || offset > INT64_MAX) {
    return failed_page(io, offset, AR_ERR_CORRUPTED);
  }
  ar_page_ref page = ar_page_alloc(io);
  if (!page) return failed_page(io, offset, AR_ERR_NO_MEMORY);

  page->offset = offset;
  page->io_class = flags;
  ar_io_schedule_read(queue, page.get());
  if (queue->read_ahead &&
      (!(flags & AR_READ_SCATTERED) || continues_long_run(queue, offset, flags))) {
    start_flow(queue, offset);
  }
  return page;
}

}  // namespace

ar_page_ref ar_page_read_async(ar_io* io, uint64_t offset, uint8_t flags) {
  if (io->write.error != 0 && is_lost(io, offset)) return failed_page(io, offset, io->write.error);
  ar_page_ref page = ar_page_cache_lookup(io->file_index, offset);
  // Another engine's read may be stalled, or end with that engine's cancellation. And what was
  // refused as damaged may do for one that takes damage.
  if (page && (((page->flags & PG_READING) && page->reader != io) ||
               (page->error == AR_ERR_CORRUPTED && io->ignore_crc_errors))) {
    ar_page_cache_invalidate_page(page.get());
    page.reset();
  }
  if (!page) return ar_page_cache_read(&io->read, offset, flags);
  ar_page_cache_read_hit(&io->read, page.get(), flags);
  return page;
}

int ar_page_read(ar_io* io, uint64_t offset, uint8_t flags, ar_page_ref* page) {
  *page = ar_page_read_async(io, offset, flags);
  ar_page_io_wait(page->get());
  const int error = (*page)->error;
  if (error != 0) page->reset();
  return error;
}

int ar_page_parse_header(ar_page* page, ar_io* io) {
  if (page->error != 0) return page->error;
  if ((page->flags & PG_DAMAGED) && !io->ignore_crc_errors) return AR_ERR_CORRUPTED;
  if (page->type != AR_PAGE_NONE) return 0;
  if (const int rc = ar_page_verify(page->data, AR_PAGE_SIZE, page->offset, true); rc < 0) {
    ar_page_dump(KIV_LOG_ERROR, io, page);
    kiv_log(KIV_LOG_ERROR, "io#%u: failed to verify page %" PRIu64 ": %d %s", io->id, page->offset,
            rc, ar_strerror(rc));
    if (!io->ignore_crc_errors) {
      ar_page_set_error(page, rc);
      return rc;
    }
    ar_page_set_damaged(page);
  }
  page->type = page->data[1];
  return 0;
}

void ar_io_set_read_rate_limit(ar_io* io, uint32_t rate) {
  ar_io_set_rate(io, io->read.rate, "read", rate);
}

void ar_io_read_queue_set_threshold(ar_io_read_queue* queue, uint64_t bytes) {
  KIV_ASSERT(bytes != 0);
  queue->threshold = ar_io_is_canceled(queue->io) != 0 ? 1 : bytes;
  start_reader(queue);
}

int ar_io_read_queue_join(ar_io_read_queue* queue, const kiv_co_ref& feeder) {
  const uint64_t threshold = queue->threshold;
  if (threshold == 1 || kiv_co_join_timeout(feeder, kFeederPatienceMs).ok()) {
    return kiv_co_join(feeder);
  }
  kiv_log(KIV_LOG_DEBUG, "io#%u: deadlock detected - disabling read queue threshold",
          queue->io->id);
  ar_io_read_queue_set_threshold(queue, 1);
  const int result = kiv_co_join(feeder);
  ar_io_read_queue_set_threshold(queue, threshold);
  return result;
}

void ar_io_read_queue_fini(ar_io_read_queue* queue) {
  KIV_ASSERT(queue->threshold == 1);
  while (queue->queued() != 0 || queue->in_flight != 0) kiv_co_waitqueue_wait(queue->idle);
}

void ar_io_ra_dump(int level, const ar_io* io) {
  kiv_log(level, "io#%u: rd flow nr=%zu", io->id, io->read.flows.size());
  for (const ar_read_flow& flow : io->read.flows) {
    kiv_log(level, "io#%u: rd flow %7" PRIu64 " -> %7" PRIu64 " (  0) ra wnd %" PRIu64, io->id,
            flow.start, flow.end, flow.end - flow.ahead);
  }
}
