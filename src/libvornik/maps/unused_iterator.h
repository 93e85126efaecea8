// Reading the unused-space map: pieces that do not overlap, ascending, each from the newest record
// that covers it. Neighbouring pieces may be alike. An iterator holds no lock between calls, sees
// what was changed ahead of it, and ends before its map.
#pragma once

#include <array>
#include <cstdint>

#include "libvornik/maps/unused_map.h"
#include "libvornik/trees/cursor.h"

struct lsm_umap_iter {
  lsm_umap_iter() = default;  // `lsm_umap_iter_init` comes next.
  explicit lsm_umap_iter(lsm_umap* its_map);
  ~lsm_umap_iter();  // Does `lsm_umap_iter_release`.

  umap_ext piece;  // Of length 0 where there is none.

  // The rest is the iterator's own.
  lsm_umap* map = nullptr;
  bool skip_deleted = true;
  int first_level = 0;
  int last_level = 0;
  uint64_t position = 0;  // What the cursors' records hold before this page has been passed.
  uint32_t steps_since_yield = 0;
  std::array<lsm_ctree_iter, LSM_MAX_LEVELS> cursors;
};

// Over the levels from `first_level` to `last_level`. `visited` is for the cursors.
void lsm_umap_iter_init_ex(lsm_umap* map, lsm_umap_iter* iter, int first_level, int last_level,
                           bool skip_deleted, lsm_nodes* visited = nullptr);
// Over all levels, for the free pieces.
inline void lsm_umap_iter_init(lsm_umap* map, lsm_umap_iter* iter) {
  lsm_umap_iter_init_ex(map, iter, 0, LSM_MAX_LEVELS - 1, true);
}
// Drops the piece and the pages; it can be positioned again.
void lsm_umap_iter_reset(lsm_umap_iter* iter);
// Lets go of the map, if it has one.
void lsm_umap_iter_release(lsm_umap_iter* iter);

// The first piece from `offset` on, which lies in the range, and the next one, cut to that range:
// 1, 0 without one, or an error, after which there is none.
int lsm_umap_lookup_ge_in_range(lsm_umap_iter* iter, uint64_t offset, uint64_t range_start,
                                uint64_t range_end);
int lsm_umap_lookup_next_in_range(lsm_umap_iter* iter, uint64_t range_start, uint64_t range_end);
inline int lsm_umap_lookup_ge(lsm_umap_iter* iter, uint64_t offset) {
  return lsm_umap_lookup_ge_in_range(iter, offset, 0, UINT64_MAX);
}
inline int lsm_umap_lookup_next(lsm_umap_iter* iter) {
  return lsm_umap_lookup_next_in_range(iter, 0, UINT64_MAX);
}

// The map's merge. It joins neighbours, but never so that a page may be reused earlier.
int lsm_umap_merge(lsm& tree, int from, int to);
