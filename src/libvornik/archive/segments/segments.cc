#include "libvornik/archive/segments/segments.h"

#include <algorithm>
#include <cinttypes>
#include <thread>

#include "libkiv_io/log.h"
#include "libvornik/archive/segments/for_write.h"
#include "libvornik/archive/segments/reader.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/state/throttle.h"
#include "libvornik/archive/state/transactions.h"

namespace {

constexpr uint32_t kSharedAlignment = 16;
constexpr uint32_t kMaxSharedExtents = 256;
constexpr uint32_t kMaxChunkSize = 512 << 10;

// One packing for each core, and one waiting behind it.
uint32_t packings_at_once() { return 2 * std::max(std::thread::hardware_concurrency(), 1U); }

uint32_t next_place(const ar_segment_for_write& segment) {
  return (segment.chunk.bytes.size() + kSharedAlignment - 1) / kSharedAlignment * kSharedAlignment;
}

}  // namespace

ar_segments::ar_segments(archive& ar) : ar_(ar), packing_(packings_at_once()) {}

ar_segments::~ar_segments() {
  if (ar_global_stats().archives == 0) ar_buffers_trim();
}

ar_segment_for_write& ar_segments::ar_segment_for_write_alloc() {
  auto segment = std::make_unique<ar_segment_for_write>();
  segment->id = ar_.slices->next_segment_id();
  segment->slice_id = ar_.slices->current().id;
  pagevec_init(&segment->pages, ar_.io.get());
  return *in_memory_.emplace(segment->id, std::move(segment)).first->second;
}

ar_segment_for_write* ar_segments::ar_segment_for_write_find(uint64_t segment_id) const {
  const auto found = in_memory_.find(segment_id);
  return found != in_memory_.end() ? found->second.get() : nullptr;
}

uint64_t ar_segments::add_own(ar_own_chunk chunk) {
  KIV_ASSERT(!chunk.bytes.empty() && chunk.bytes.size() <= kMaxChunkSize);
  ar_segment_for_write& segment = ar_segment_for_write_alloc();
  segment.extents = 1;
  segment.chunk = std::move(chunk);
  ar_segment_compress_async(&ar_, segment, packing_);
  return segment.id;
}

void ar_segments::hand_on(std::span<const uint64_t> segment_ids) {
  for (const uint64_t id : segment_ids) {
    if (ar_segment_for_write* segment = ar_segment_for_write_find(id)) hand_on(*segment);
  }
}

void ar_segments::hand_on(ar_segment_for_write& segment) {
  if (std::exchange(segment.handed_on, true)) return;
  if (!segment.is_own()) {
    slots_[segment.stream_id] = nullptr;
    ar_global_stats().delayed_bytes -= AR_SHARED_SEGMENT_SIZE;
    ar_segment_compress_async(&ar_, segment, packing_);
  }
  write_list_.push_back(&segment);
  archive_write_queue_account(&ar_, static_cast<int64_t>(segment.chunk.bytes.size()));
  ar_write_segments();
}

ar_segment_for_write& ar_segments::ar_get_delayed_seg(uint8_t stream_id, uint8_t cache_level,
                                                      uint32_t size) {
  if (ar_segment_for_write* present = slots_[stream_id]) {
    if (present->chunk.cache_level == cache_level && present->extents < kMaxSharedExtents &&
        next_place(*present) + size <= AR_SHARED_SEGMENT_SIZE) {
      return *present;
    }
    archive_process_delayed(stream_id);
  }
  ar_segment_for_write& segment = ar_segment_for_write_alloc();
  segment.shared_buffer = ar_buffer_get(AR_SHARED_SEGMENT_SIZE);
  segment.stream_id = stream_id;
  segment.chunk.cache_level = cache_level;
  ar_global_stats().delayed_bytes += AR_SHARED_SEGMENT_SIZE;
  slots_[stream_id] = &segment;
  return segment;
}

ar_shared_place ar_segments::add_shared(uint8_t stream_id, uint8_t cache_level,
                                        std::span<const uint8_t> bytes) {
  KIV_ASSERT(!bytes.empty() && bytes.size() <= AR_SHARED_SEGMENT_SIZE);
  ar_segment_for_write& segment = ar_get_delayed_seg(stream_id, cache_level, bytes.size());
  uint8_t* const buffer = segment.shared_buffer.get();
  const uint32_t place = next_place(segment);
  // A pooled buffer holds other people's bytes.
  std::fill(buffer + segment.chunk.bytes.size(), buffer + place, 0);
  std::copy(bytes.begin(), bytes.end(), buffer + place);
  segment.chunk.bytes = {buffer, place + bytes.size()};
  ++segment.extents;
  return {.segment_id = segment.id, .position = static_cast<uint16_t>(place / kSharedAlignment)};
}

void ar_segments::archive_process_delayed(uint8_t stream_id) {
  if (slots_[stream_id] != nullptr) hand_on(*slots_[stream_id]);
}

void ar_segments::hand_on_all_shared() {
  for (ar_segment_for_write* segment : slots_) {
    if (segment != nullptr) hand_on(*segment);
  }
}

int ar_segments::ar_segment_for_write_read(uint64_t segment_id, uint32_t offset,
                                           std::span<uint8_t> destination) const {
  const ar_segment_for_write* segment = ar_segment_for_write_find(segment_id);
  if (segment == nullptr) return 0;
  const int result =
      ar_segment_copy_data(ar_.io->id, segment->chunk.bytes, {segment_id, offset, destination});
  return result < 0 ? result : 1;
}

void ar_segments::wait_until_written(uint64_t segment_id) {
  while (ar_segment_for_write* segment = ar_segment_for_write_find(segment_id)) {
    hand_on(*segment);
    kiv_co_waitqueue_wait(written_);
  }
}

void ar_segments::drain() {
  hand_on_all_shared();
  while (!kiv_co_is_done(writer_)) kiv_co_join(writer_);
}

void ar_segments::fini() {
  for (const auto& [id, segment] : in_memory_) hand_on(*segment);
  drain();
}

void ar_segments::ar_write_segments() {
  if (!kiv_co_is_done(writer_)) return;
  writer_ = kiv_co_create(ar_.io->context.get(), [this] {
    while (!write_list_.empty()) write_next();
    return 0;
  });
  kiv_co_set_name(*writer_, "ar#%u segment writer", ar_.io->id);
}

void ar_segments::write_next() {
  ar_segment_for_write& segment = *write_list_.front();
  archive_set_write_error(&ar_, store(segment));

  // Only now: until the maps know of the segment, its readers must find it here.
  write_list_.pop_front();
  ar_segment_for_write_free(segment);
}

void ar_segments::ar_segment_for_write_free(ar_segment_for_write& segment) {
  const auto size = static_cast<int64_t>(segment.chunk.bytes.size());
  in_memory_.erase(uint64_t{segment.id});
  archive_write_queue_account(&ar_, -size);
  kiv_co_waitqueue_wakeup_all(written_);
  archive_write_unthrottle(&ar_);
}

int ar_segments::store(ar_segment_for_write& segment) {
  int result = kiv_co_join(segment.preparing);
  if (result == 0) result = archive_get_write_error(&ar_);
  if (result == 0) result = ar_segment_store(&ar_, segment);
  if (result < 0) return result;

  if (result > 0) {
    ++stats_.deduplicated;
    stats_.deduplicated_bytes += segment.chunk.bytes.size();
    if (on_redirect) on_redirect(segment.chunk.data_id);
    return 0;
  }
  ++(segment.is_own() ? stats_.own : stats_.shared);
  stats_.plain_bytes += segment.chunk.bytes.size();
  stats_.stored_bytes += uint64_t{segment.pages.size()} * AR_PAGE_SIZE;
  return 0;
}

uint32_t get_segment_header_size(archive* ar) {
  return AR_SEGMENT_HEADER_SIZE + archive_encr_get_overhead(ar);
}

void ar_segments_stat_dump(int level, archive* ar, const ar_segment_stats& stats) {
  kiv_log(level,
          "ar#%u: segments: own=%" PRIu64 " shared=%" PRIu64 " plain=%" PRIu64 "MB stored=%" PRIu64
          "MB; deduplicated=%" PRIu64 "/%" PRIu64 "MB",
          ar->io->id, stats.own, stats.shared, stats.plain_bytes >> 20, stats.stored_bytes >> 20,
          stats.deduplicated, stats.deduplicated_bytes >> 20);
}
