// Reading streams: a plan copies what is in memory at once, and leaves a job for each piece of a
// stored segment.
#include <algorithm>
#include <climits>
#include <deque>
#include <mutex>

#include "libkiv_io/bug.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/stream_handle.h"
#include "libvornik/archive/record.h"
#include "libvornik/archive/segments/references.h"
#include "libvornik/archive/segments/segments.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/statistics.h"
#include "libvornik/engine/io.h"
#include "libvornik/maps/segment_map.h"
#include "libvornik/stream.h"

// In stream order.
struct ar_read_join::jobs {
  explicit jobs(ar_stream* its_stream) : stream(its_stream) {}
  ~jobs() {
    for (const ar_read_job& job : waiting) kiv_co_join(job.coroutine);
  }

  // Each job under way holds a stack and a segment, so a huge read does not start all at once.
  void start() {
    constexpr std::size_t MAX_STARTED = 128;
    while (started < std::min(waiting.size(), MAX_STARTED)) {
      ar_segment_read_async(&waiting[started++]);
    }
  }

  ar_stream* const stream;
  std::deque<ar_read_job> waiting;
  std::size_t started = 0;
};

namespace {

// One read while it is planned. Nothing stands still meanwhile: the plan takes no lock of the item.
class read_plan {
 public:
  read_plan(ar_stream* stream, uint64_t offset, std::span<uint8_t> buffer)
      : stream_(stream),
        item_(*stream->item),
        offset_(offset),
        buffer_(buffer),
        position_(offset) {}

  int make(bool holes_as_zeros, uint32_t* done);

  std::shared_ptr<ar_read_join::jobs> jobs;

 private:
  // Each moves the position on, unless it fails or has to be tried again.
  void copy_queued(uint64_t end);
  int fetch(const ar_data_piece& piece, uint64_t generation);

  std::span<uint8_t> destination(uint64_t end) const {
    return buffer_.subspan(position_ - offset_, end - position_);
  }

  ar_stream* const stream_;
  const ar_item& item_;
  const uint64_t offset_;
  const std::span<uint8_t> buffer_;
  uint64_t position_;
};

int read_plan::make(bool holes_as_zeros, uint32_t* done) {
  const uint64_t read_end = offset_ + buffer_.size();
  while (position_ < read_end) {
    uint64_t end = read_end;
    if (!bufqueue_empty(item_.queue) && position_ < item_.queue_end()) {
      if (position_ >= item_.queue_offset) {
        copy_queued(std::min(end, item_.queue_end()));
        continue;
      }
      end = std::min(end, item_.queue_offset);
    }

    ar_data_piece piece;
    const uint64_t generation = item_.generation;
    std::unique_lock lock(stream_->cursor_mutex);
    const int found = stream_->cursor.next_data(position_, end, &piece);
    lock.unlock();
    if (found < 0) return found;
    if (item_.gone) return AR_ERR_NOT_FOUND;

    const uint64_t hole_end = found > 0 ? piece.start : end;
    if (hole_end > position_ && !holes_as_zeros) {
      if (position_ > offset_) break;
      *done = static_cast<uint32_t>(hole_end - position_);
      return AR_ERR_HOLE;
    }
    std::ranges::fill(destination(hole_end), 0);
    position_ = hole_end;
    if (const int result = found > 0 ? fetch(piece, generation) : 0; result < 0) return result;
  }
  *done = static_cast<uint32_t>(position_ - offset_);
  item_.ar->statistics->user_read += *done;
  return 0;
}

void read_plan::copy_queued(uint64_t end) {
  const std::span<uint8_t> to = destination(end);
  bufqueue_copy_range(item_.queue, position_ - item_.queue_offset, to.data(), to.size());
  position_ = end;
}

int read_plan::fetch(const ar_data_piece& piece, uint64_t generation) {
  archive* ar = item_.ar;
  const ar_segment_range range{.segment_id = piece.place.segment_id,
                               .offset = piece.offset_in_segment(),
                               .destination = destination(piece.end)};
  ar_item_log(KIV_LOG_TRACE, ar,
              "read_offs=%" PRIu64 ", read_len=%zu, ext: in_item_ext=%" PRIu64 ":%" PRIu64
              "(orig_ext=%" PRIu64 ":%" PRIu64 "),in_seg_offs=%u",
              position_, range.destination.size(), piece.start, piece.end, piece.extent.offset,
              piece.extent.offset + piece.extent.length, range.offset);

  int result =
      ar->segments->ar_segment_for_write_read(range.segment_id, range.offset, range.destination);
  const ar_payload_ref& last = stream_->last_segment;
  if (result == 0 && last && last->segment_id == range.segment_id) {
    result = ar_segment_copy_data(ar->io->id, last->bytes(), range);
  } else if (result == 0) {
    segment_info info;
    result = lsm_segment_find(ar->maps->segments, range.segment_id, &info);
    // Deduplication has moved the extent, or it was removed.
    if (result == 0 && (item_.generation != generation || item_.gone)) return 0;
    if (result == 0) result = ar_segment_get_info(ar, range.segment_id, &info);
    if (result < 0) return result;
    if (!jobs) jobs = std::make_shared<ar_read_join::jobs>(stream_);
    jobs->waiting.emplace_back(ar, info, range);
  }
  if (result < 0) return result;
  position_ = piece.end;
  return 0;
}

// Fills the join, and starts nothing.
int plan(ar_stream* stream, uint64_t offset, void* buffer, uint32_t length, bool holes_as_zeros,
         ar_read_join* join, uint32_t* done) {
  const ar_item& item = *stream->item;
  ar_item_log(KIV_LOG_TRACE, item.ar,
              "ar_stream_read(item=%" PRIu64 ",sid=%u,offset=%" PRIu64 ",len=%u)",
              item.info.data_id, item.info.slice_id, offset, length);
  KIV_ASSERT(!join->running);
  *done = 0;
  if (const int canceled = ar_io_is_canceled(item.ar->io.get()); canceled < 0) return canceled;
  if (ar_range_wraps(offset, length)) return AR_ERR_OUT_OF_RANGE;
  if (item.gone) return AR_ERR_NOT_FOUND;
  // Queued bytes are dropped after a write error, and what lies beneath them is not the stream's.
  if (item.has_lost_bytes) return archive_get_write_error(item.ar);
  if (offset >= item.info.size) return 0;

  const std::size_t size = std::min<uint64_t>(length, item.info.size - offset);
  read_plan read(stream, offset, {static_cast<uint8_t*>(buffer), size});
  const int result = read.make(holes_as_zeros, done);
  if (result == 0) join->running = std::move(read.jobs);
  return result;
}

// What `finish_jobs` gives beside 0 and errors.
constexpr int STILL_RUNNING = 1;
constexpr int OUTDATED = 2;

// A truncation or deletion frees a segment's pages without waiting for its readers.
bool has_lost_its_segment(const ar_read_job& job) {
  segment_info info;
  return lsm_segment_find(job.ar->maps->segments, job.range.segment_id, &info) == 0;
}

int finish_jobs(ar_read_join* join, bool wait) {
  ar_read_join::jobs* jobs = join->running.get();
  int result = 0;
  while (jobs != nullptr && result == 0 && !jobs->waiting.empty()) {
    jobs->start();
    ar_read_job& job = jobs->waiting.front();
    if (!wait && !kiv_co_is_done(job.coroutine)) return STILL_RUNNING;
    kiv_co_join(job.coroutine);
    result = job.result < 0 && has_lost_its_segment(job) ? OUTDATED : job.result;
    if (result == 0) jobs->stream->last_segment = std::move(job.payload);
    jobs->waiting.pop_front();
    --jobs->started;
  }
  join->running.reset();
  return result;
}

int read_and_wait(ar_stream* stream, uint64_t offset, void* buffer, uint32_t length,
                  bool holes_as_zeros, uint32_t* done) {
  int result = OUTDATED;
  while (result == OUTDATED) {
    ar_read_join join;
    result = plan(stream, offset, buffer, length, holes_as_zeros, &join, done);
    if (result < 0 || !join.running) return result;
    if (join.running->waiting.size() == 1) {
      // It needs no coroutine of its own.
      ar_segment_read(&join.running->waiting.front());
      join.running->started = 1;
    }
    result = finish_jobs(&join, true);
  }
  if (result < 0) *done = 0;
  return result;
}

}  // namespace

int ar_stream_read_async(ar_stream* stream, uint64_t offset, void* buffer, uint32_t length,
                         bool holes_as_zeros, ar_read_join* join, uint32_t* done) {
  const int result = plan(stream, offset, buffer, length, holes_as_zeros, join, done);
  if (join->running) join->running->start();
  return result;
}

int ar_stream_read_join(ar_read_join* join, bool wait) {
  const int result = finish_jobs(join, wait);
  return result == OUTDATED ? AR_ERR_CHANGED : result;
}

int archive_stream_read(ar_stream* stream, uint64_t offset, void* buffer, uint32_t length,
                        uint32_t* done) {
  return read_and_wait(stream, offset, buffer, length, false, done);
}

int archive_stream_read_simple(ar_stream* stream, uint64_t offset, void* buffer, uint32_t length) {
  if (length > INT_MAX) return AR_ERR_OUT_OF_RANGE;
  uint32_t done = 0;
  const int result = read_and_wait(stream, offset, buffer, length, true, &done);
  return result < 0 ? result : static_cast<int>(done);
}

int archive_item_read_simple(ar_item* item, uint8_t stream_id, uint64_t offset, void* buffer,
                             uint32_t length) {
  ar_stream* stream = nullptr;
  int result = archive_item_get_read_stream(item, stream_id, &stream);
  if (result < 0) return result;
  result = archive_stream_read_simple(stream, offset, buffer, length);
  archive_stream_close(stream);
  return result;
}
