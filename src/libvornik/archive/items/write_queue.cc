#include "libvornik/archive/items/write_queue.h"

#include <algorithm>

#include "libvornik/archive/items/chunker.h"
#include "libvornik/archive/items/extents.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/items/record.h"
#include "libvornik/archive/segments/buffers.h"
#include "libvornik/archive/segments/segments.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/state/statistics.h"
#include "libvornik/archive/state/throttle.h"
#include "libvornik/archive/state/transactions.h"

namespace {

// Streams that are written side by side reach the storage in runs of this length, so that each can
// be read back in sequence.
constexpr uint32_t RUN_SIZE = 8 << 20;
// A queue counts its bytes in 32 bits, so a long write enters it in steps.
constexpr std::size_t MAX_APPEND = 1 << 30;

uint32_t ar_chunk_size(const ar_item& item, bool final) {
  const ar_settings& settings = *item.ar->settings;
  return settings.chunking_alg == 0
             ? ar_hb_chunk_size(item.queue, item.queue_offset, settings.hash_window, final)
             : ar_default_chunk_size(item.queue.size, get_segment_header_size(item.ar), final);
}

struct front_bytes {
  std::shared_ptr<const void> owner;  // Null for bytes that a caller has only lent.
  std::span<const uint8_t> bytes;
};

front_bytes copy_front(const bufqueue& queue, uint32_t size) {
  const ar_buffer buffer = ar_buffer_get(size);
  bufqueue_copy_range(queue, 0, buffer.get(), size);
  return {buffer, {buffer.get(), size}};
}

// The first bytes of the queue in one piece; where they lie, if they are.
front_bytes peek_front(const bufqueue& queue, uint32_t size) {
  const bufqueue::segment& first = queue.segments.front();
  if (first.bytes.size() < size) return copy_front(queue, size);
  return {first.owner, {reinterpret_cast<const uint8_t*>(first.bytes.data()), size}};
}

dmap_ext new_extent(const ar_item& item, uint64_t offset, uint32_t length) {
  return {.data_id = item.info.data_id,
          .offset = offset,
          .length = length,
          .slice_id = item.info.slice_id,
          .seq = item.ar->slices->next_extent_seq()};
}

dmap_ext_info make_own_segment(ar_item& item, uint32_t size, uint64_t seq) {
  front_bytes front = peek_front(item.queue, size);
  if (!front.owner) front = copy_front(item.queue, size);
  const uint64_t id = item.ar->segments->add_own({.owner = std::move(front.owner),
                                                  .bytes = front.bytes,
                                                  .data_id = item.info.data_id,
                                                  .offset = item.queue_offset,
                                                  .seq = seq,
                                                  .cache_level = item.cache_level});
  item.own_segment = true;
  item.segments.push_back(id);
  item.segment_bytes += size;
  return {id, DMAP_WHOLE};
}

dmap_ext_info join_shared_segment(ar_item& item, uint32_t size) {
  const ar_shared_place place = item.ar->segments->add_shared(item.stream_id, item.cache_level,
                                                              peek_front(item.queue, size).bytes);
  ar_global_stats().item_bytes -= size;
  return {place.segment_id, place.position};
}

int cut_chunk(ar_item& item, uint32_t size) {
  archive* ar = item.ar;
  ar->slices->grow({.user = size});
  const dmap_ext extent = new_extent(item, item.queue_offset, size);
  const dmap_ext_info place = size >= AR_MIN_CHUNK_SIZE || item.own_segment
                                  ? make_own_segment(item, size, extent.seq)
                                  : join_shared_segment(item, size);
  const int result = add_extent_to_data_map(ar, extent, place);
  // Only now: readers do not wait for the lock, and must find the bytes in one place or the other.
  bufqueue_drain(item.queue, size);
  item.queue_offset += size;
  ++item.generation;
  return result;
}

// Replaces the last `lent.size()` bytes of the queue, or all that are left of them, by a copy.
void copy_lent_bytes(bufqueue& queue, std::span<const uint8_t> lent) {
  lent = lent.last(std::min<std::size_t>(lent.size(), queue.size));
  bufqueue own;
  bufqueue_take(own, queue, queue.size - lent.size());
  bufqueue_clear(queue);
  bufqueue_splice_tail(queue, own);
  bufqueue_put_copy(queue, lent.data(), lent.size());
}

int append(ar_item& item, std::span<const uint8_t> bytes,
           const std::shared_ptr<const void>& owner) {
  ar_global_stats().item_bytes += bytes.size();
  item.ar->statistics->user_written += bytes.size();
  if (!owner && bytes.size() < AR_MIN_CHUNK_SIZE) {
    bufqueue_put_copy(item.queue, bytes.data(), bytes.size());
    return ar_item_flush_queue(&item, false);
  }
  bufqueue_put_shared(item.queue, owner, bytes.data(), bytes.size());
  const int result = ar_item_flush_queue(&item, false);
  if (!owner) copy_lent_bytes(item.queue, bytes);
  return result;
}

int shrink(ar_item& item, uint64_t size) {
  item.set_size(size);
  if (item.queue_end() > size) {
    if (const int result = ar_item_flush_queue(&item, true); result < 0) return result;
  }
  ar_item_flush_seg_queue(&item);
  return ar_rm_unfinished_extents(item.ar, item.main().info.data_id, item.info.data_id, size);
}

}  // namespace

int ar_item_write(ar_item* item, uint64_t offset, std::span<const uint8_t> bytes,
                  const std::shared_ptr<const void>& owner, uint8_t cache_level) {
  int result = 0;
  if (!bufqueue_empty(item->queue) &&
      (cache_level != item->cache_level || offset != item->queue_end())) {
    item->own_segment = true;
    result = ar_item_flush_queue(item, true);
  }
  // Beyond the size lies whatever a truncation has left there.
  if (result == 0 && item->info.size < offset)
    result = ar_item_punch(item, item->info.size, offset);
  if (result < 0) return result;

  if (bufqueue_empty(item->queue)) item->queue_offset = offset;
  item->cache_level = cache_level;
  for (std::size_t done = 0; done < bytes.size(); done += MAX_APPEND) {
    result = append(*item, bytes.subspan(done, std::min(MAX_APPEND, bytes.size() - done)), owner);
    if (result < 0) return result;
  }
  if (offset + bytes.size() > item->info.size) item->set_size(offset + bytes.size());
  return 0;
}

int ar_item_flush_queue(ar_item* item, bool final) {
  archive* ar = item->ar;
  int result = 0;
  while (result == 0 && !bufqueue_empty(item->queue)) {
    const uint32_t size = ar_chunk_size(*item, final);
    if (size == 0) break;
    result = archive_get_write_error(ar);
    if (result == 0) result = cut_chunk(*item, size);
    if (item->segment_bytes >= RUN_SIZE) ar_item_flush_seg_queue(item);
  }
  if (result < 0) {
    archive_set_write_error(ar, result);
    ar_global_stats().item_bytes -= item->queue.size;
    bufqueue_clear(item->queue);
    item->has_lost_bytes = true;
  }
  if (item->info.data_id == ar->items->last_taken_data_id) ar_item_flush_seg_queue(item);
  archive_write_unthrottle(ar);
  return result;
}

void ar_item_flush_seg_queue(ar_item* item) {
  if (item->segments.empty()) return;
  ar_global_stats().item_bytes -= std::exchange(item->segment_bytes, 0);
  item->ar->segments->hand_on(item->segments);
  item->segments.clear();
  item->ar->items->last_taken_data_id = item->info.data_id;
}

int archive_item_truncate_locked(ar_item* item, uint64_t size) {
  if (size < item->info.size) return shrink(*item, size);
  const int result = ar_item_punch(item, item->info.size, size);
  if (result == 0) item->set_size(size);
  return result;
}

int ar_item_punch(ar_item* item, uint64_t start, uint64_t end) {
  archive* ar = item->ar;
  if (start < end && item->queue_offset < end && start < item->queue_end()) {
    if (const int result = ar_item_flush_queue(item, true); result < 0) return result;
  }
  ar_extent_cursor cursor(*item);
  while (start < end) {
    ar_data_piece data;
    const int found = cursor.next_data(start, end, &data);
    if (found <= 0) return found;
    const auto length = static_cast<uint32_t>(
        std::min<uint64_t>(end - data.start, ar->maps->data->format.max_ext_len));
    const int result = add_extent_to_data_map(ar, new_extent(*item, data.start, length), {});
    ++item->generation;
    if (result < 0) return result;
    start = data.start + length;
  }
  return 0;
}
