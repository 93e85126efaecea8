// The extents of streams: finding the visible ones, and copying and removing them together with
// their references on segments. Whatever changes a map runs inside the caller's transaction.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>

#include "libvornik/archive/slices/slices.h"
#include "libvornik/item.h"
#include "libvornik/maps/data_map.h"

// A visible part of a data extent.
struct ar_data_piece {
  uint32_t offset_in_segment() const;

  uint64_t start = 0;
  uint64_t end = 0;
  dmap_ext extent{};
  dmap_ext_info place{};
};

// Walks the data that an open record's extents show, cheaply as long as it goes forward and they do
// not change. One call at a time.
class ar_extent_cursor {
 public:
  explicit ar_extent_cursor(const ar_item& item) : item_(item) {}

  // 1 and the first data in [start, end), cut to that range; 0 if it is all a hole.
  int next_data(uint64_t start, uint64_t end, ar_data_piece* piece);

 private:
  uint64_t piece_end() const;

  const ar_item& item_;
  std::optional<lsm_dmap_iter> view_;
  uint64_t generation_ = 0;
  uint64_t hole_from_ = 0;  // No data lies between here and the view's piece.
};

int add_extent_to_data_map(archive* ar, const dmap_ext& extent, const dmap_ext_info& place);

// 1 if a slice after this one has an extent of the data id, else 0.
int ar_has_extents_after(archive* ar, uint64_t data_id, uint32_t slice_id);

// Gives an unused data id the extents that a finished slice shows of a stream. They keep their
// slice ids and sequence numbers.
int ar_copy_extents(archive* ar, const ar_stream_info& stream, uint32_t slice_id,
                    uint64_t new_data_id);

// Removes the extents of an item's stream that start at or after `offset` and that no finished
// slice shows, and lowers the sizes. Those of a copy bear the ids of older slices.
int ar_rm_unfinished_extents(archive* ar, uint64_t main_data_id, uint64_t data_id, uint64_t offset);

// These add what they remove to `totals`, as negative numbers. A record that is open for the
// data id has handed its segments on.

// Removes the extents of the slices [lowest, highest] that start at or after `offset`.
int archive_item_rm_data(archive* ar, uint64_t data_id, uint64_t offset, uint32_t lowest,
                         uint32_t highest, ar_size_totals* totals);
// 1, 0 or an error.
using ar_extent_test = std::function<int(const dmap_ext&)>;
// Removes the extents of these slices that others of them hide, or that start at or after `size`.
// One that reaches beyond it stays if the test gives 1, which is asked in the order of what they
// have there.
int archive_item_rm_invisible_extents(archive* ar, uint64_t data_id, uint64_t size, uint32_t lowest,
                                      uint32_t highest, ar_size_totals* totals,
                                      const ar_extent_test& is_read_beyond);
// The same for those that reach beyond `size`, without a look at all that lie before it.
int archive_item_rm_extents_beyond(archive* ar, uint64_t data_id, uint64_t size, uint32_t lowest,
                                   uint32_t highest, ar_size_totals* totals);
