#include "libvornik/archive/items/extents.h"

#include <algorithm>

#include "libkiv_io/bug.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/record.h"
#include "libvornik/archive/items/versions.h"
#include "libvornik/archive/segments/references.h"
#include "libvornik/archive/segments/segments.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/named_locks.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/maps/segment_map.h"
#include "libvornik/pages/format.h"

namespace {

int add_extent(archive* ar, const char* kind, const dmap_ext& extent, const dmap_ext_info& place) {
  ar_item_log(KIV_LOG_TRACE, ar,
              "%s: %" PRIu64 ":%u:%" PRIu64 ":(%" PRIu64 ":%" PRIu64 "), val=%" PRIu64 ":%u", kind,
              extent.data_id, extent.slice_id, extent.seq, extent.offset, extent.end(),
              place.segment_id, place.position);
  return lsm_dmap_add(ar->maps->data, extent, place);
}

int add_extent_copy_to_data_map(archive* ar, uint64_t new_data_id, dmap_ext extent,
                                const dmap_ext_info& place) {
  extent.data_id = new_data_id;
  return add_extent(ar, "ext copy", extent, place);
}

// Waits until an extent of the open slice has its segment in the segment map. Deduplication may
// have given it another one since it was read.
int settle_segment(archive* ar, const dmap_ext& extent, dmap_ext_info* place) {
  ar->segments->wait_until_written(place->segment_id);
  if (place->position != DMAP_WHOLE) return 0;
  lsm_iter iter(*ar->maps->data);
  const int found = lsm_lookup_eq(iter, lsm_kv(dmap_ext2ondisk(extent)));
  if (found <= 0) return found < 0 ? found : AR_ERR_INTERNAL;
  *place = lsm_val2dmap_ext_info(iter.value);
  return 0;
}

int remove_extent(archive* ar, const dmap_ext& extent, dmap_ext_info place,
                  ar_size_totals* totals) {
  const bool is_hole = place.segment_id == 0;
  int result = 0;
  if (!is_hole && extent.slice_id == ar_current_slice_id(ar)) {
    result = settle_segment(ar, extent, &place);
  }
  if (result == 0) result = lsm_dmap_del(ar->maps->data, extent);
  ar_item_inc_seq(ar, extent.data_id);
  if (result < 0 || is_hole) return result;

  segment_info segment;
  if (result = archive_item_unref_segment(ar, place.segment_id, &segment); result < 0) {
    return result;
  }
  const int64_t stored = int64_t{segment.pages} * AR_PAGE_SIZE;
  if (segment.refs == 0 || place.position == DMAP_WHOLE) totals->compressed -= stored;
  if (segment.refs == 0) totals->data -= stored;
  totals->user -= extent.length;
  return 0;
}

int remove_hidden(archive* ar, uint64_t data_id, uint64_t from, uint64_t size, uint32_t lowest,
                  uint32_t highest, ar_size_totals* totals, const ar_extent_test& is_read_beyond) {
  ar_item_log(KIV_LOG_TRACE, ar, "rm invisible exts for item=%" PRIu64, data_id);
  const ar_lock lock(ar->locks->data, data_id);
  lsm_dmap_iter view(ar->maps->data, data_id, lowest, highest);
  view.end_limit = size;
  view.on_hidden = [&](const dmap_ext& extent, const dmap_ext_info& place) {
    // An earlier one may show where the view has not been.
    if (extent.offset < from) return 0;
    const int read = is_read_beyond && extent.end() > size ? is_read_beyond(extent) : 0;
    return read == 0 ? remove_extent(ar, extent, place, totals) : std::min(read, 0);
  };
  int found = lsm_dmap_lookup(&view, from);
  while (found > 0) found = lsm_dmap_lookup_next(&view);
  return found;
}

}  // namespace

uint32_t ar_data_piece::offset_in_segment() const {
  const uint32_t extent_start = place.position != DMAP_WHOLE ? place.position * 16U : 0;
  return extent_start + static_cast<uint32_t>(start - extent.offset);
}

int ar_extent_cursor::next_data(uint64_t start, uint64_t end, ar_data_piece* piece) {
  const bool goes_on =
      view_ && generation_ == item_.generation && start >= hole_from_ && start <= piece_end();
  if (!goes_on) {
    generation_ = item_.generation;
    hole_from_ = start;
    view_.emplace(item_.ar->maps->data, item_.info.data_id, 0, item_.info.slice_id);
  }
  view_->range_end = end;
  int found = goes_on ? 1 : lsm_dmap_lookup(&*view_, start);
  for (; found > 0; found = lsm_dmap_lookup_next(&*view_)) {
    const bool is_data = view_->info.segment_id != 0;
    if (is_data && piece_end() > start && view_->offset < end) {
      *piece = {std::max(start, view_->offset), std::min(end, piece_end()), view_->ext,
                view_->info};
      return 1;
    }
    if (piece_end() >= end) return 0;
    if (is_data) hole_from_ = piece_end();
  }
  view_.reset();
  return found;
}

uint64_t ar_extent_cursor::piece_end() const { return view_->offset + view_->length; }

int add_extent_to_data_map(archive* ar, const dmap_ext& extent, const dmap_ext_info& place) {
  return add_extent(ar, "ext", extent, place);
}

int ar_has_extents_after(archive* ar, uint64_t data_id, uint32_t slice_id) {
  lsm_iter iter(*ar->maps->data);
  int found = lsm_dmap_lookup_raw(&iter, data_id, 0);
  while (found > 0 && lsm_key2dmap_ext(iter.key).slice_id <= slice_id) {
    found = lsm_lookup_next(iter);
  }
  return found;
}

int ar_copy_extents(archive* ar, const ar_stream_info& stream, uint32_t slice_id,
                    uint64_t new_data_id) {
  lsm_dmap_iter view(ar->maps->data, stream.data_id, 0, slice_id);
  view.range_end = stream.size;
  int found = lsm_dmap_lookup(&view, 0);
  for (; found > 0 && view.offset < stream.size; found = lsm_dmap_lookup_next(&view)) {
    // An extent that shows in several pieces only replaces its own copy.
    const int result = add_extent_copy_to_data_map(ar, new_data_id, view.ext, view.info);
    if (result < 0) return result;
  }
  return found < 0 ? found : ar_reference_segments(ar, new_data_id);
}

int ar_rm_unfinished_extents(archive* ar, uint64_t main_data_id, uint64_t data_id,
                             uint64_t offset) {
  uint32_t kept = 0;
  int result = ar_item_lookup_slice_id(ar, main_data_id, ar_current_slice_id(ar) - 1, &kept);
  if (result < 0) return result;
  ar_size_totals totals;
  result = archive_item_rm_data(ar, data_id, offset, kept + 1, AR_LATEST_SLICE, &totals);
  return result < 0 ? result : ar_slice_update_stats(ar, &ar->slices->current(), totals);
}

int archive_item_rm_data(archive* ar, uint64_t data_id, uint64_t offset, uint32_t lowest,
                         uint32_t highest, ar_size_totals* totals) {
  KIV_ASSERT(ar_in_transaction(ar));
  ar_item_log(KIV_LOG_TRACE, ar, "rm exts for item=%" PRIu64, data_id);
  const ar_lock lock(ar->locks->data, data_id);
  lsm_iter iter(*ar->maps->data);
  int found = lsm_dmap_lookup_raw(&iter, data_id, offset);
  for (; found > 0; found = lsm_lookup_next(iter)) {
    const dmap_ext extent = lsm_key2dmap_ext(iter.key);
    if (extent.slice_id < lowest || extent.slice_id > highest) continue;
    const int result = remove_extent(ar, extent, lsm_val2dmap_ext_info(iter.value), totals);
    if (result < 0) return result;
  }
  return found;
}

int archive_item_rm_invisible_extents(archive* ar, uint64_t data_id, uint64_t size, uint32_t lowest,
                                      uint32_t highest, ar_size_totals* totals,
                                      const ar_extent_test& is_read_beyond) {
  return remove_hidden(ar, data_id, 0, size, lowest, highest, totals, is_read_beyond);
}

int archive_item_rm_extents_beyond(archive* ar, uint64_t data_id, uint64_t size, uint32_t lowest,
                                   uint32_t highest, ar_size_totals* totals) {
  const uint64_t longest = ar->maps->data->format.max_ext_len;
  return remove_hidden(ar, data_id, size - std::min(size, longest), size, lowest, highest, totals,
                       nullptr);
}
