// Reading a tree: of each key the newest entry of all levels.
//
//     lsm_iter iter(tree);
//     int found = lsm_lookup_ge(iter, first, &last);
//     for (; found > 0; found = lsm_lookup_next(iter)) use(iter.key, iter.value);
//
// An iterator holds no lock between calls. It may stay open across insertions and merges, and then
// sees what was inserted ahead of it. It has to end before its tree does.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "libvornik/trees/cursor.h"
#include "libvornik/trees/lsm.h"

// Holds the copy of a key or a value. Only a long one is allocated.
struct lsm_kv_buffer {
  lsm_kv_buffer() {}

  std::array<uint8_t, 256> few;
  std::vector<uint8_t> many;
};

struct lsm_iter {
  lsm_iter() {}  // `lsm_iter_init` comes next.
  explicit lsm_iter(lsm& its_tree);
  ~lsm_iter();  // Does `lsm_iter_release`.

  // The entry: copies that last until the iterator's next call, and may be handed to that.
  lsm_kv key;
  lsm_kv value;
  // While set, a positioning leaves out the levels whose filters rule out the search key's filter
  // value. The limit must have the same filter value.
  bool selective = false;

  // The rest is the iterator's own.
  lsm* tree = nullptr;
  bool skip_deleted = true;
  bool has_limit = false;
  lsm_lookup_mode mode = LSM_LOOKUP_GE;
  int first_level = 0;
  int last_level = 0;
  uint32_t live_mask = 0;   // The levels whose cursors have an entry.
  uint32_t match_mask = 0;  // Those that stand on the current key.
  uint32_t steps_since_yield = 0;
  uint64_t version = 0;  // The tree's, when no cursor was stale.
  lsm_kv limit;
  uint64_t limit_head = 0;
  std::array<lsm_ctree_iter, LSM_MAX_LEVELS> cursors;
  lsm_kv_buffer key_buffer;
  lsm_kv_buffer value_buffer;
  lsm_kv_buffer limit_buffer;
};

// Over the levels from `first_level` to `last_level`. `visited` is for the cursors.
void lsm_iter_init_ex(lsm& tree, lsm_iter& iter, int first_level, int last_level, bool skip_deleted,
                      lsm_nodes* visited = nullptr);
// Over all levels, without deletion markers.
inline void lsm_iter_init(lsm& tree, lsm_iter& iter) {
  lsm_iter_init_ex(tree, iter, 0, LSM_MAX_LEVELS - 1, true);
}
// Drops the entry and the pages; it can be positioned again.
void lsm_iter_reset(lsm_iter& iter);
// Lets go of the tree, if it has one.
void lsm_iter_release(lsm_iter& iter);
inline void lsm_iter_clear_limit(lsm_iter& iter) { iter.has_limit = false; }
inline bool lsm_iter_empty(const lsm_iter& iter) { return iter.match_mask == 0; }

// These give 1 on an entry, 0 without one, or an error, after which there is none. The limit is the
// last key that is wanted in the mode's direction.
int lsm_lookup_selective(lsm_iter& iter, lsm_lookup_mode mode, lsm_kv key, const lsm_kv* limit);
inline int lsm_lookup_ge(lsm_iter& iter, lsm_kv key, const lsm_kv* limit = nullptr) {
  return lsm_lookup_selective(iter, LSM_LOOKUP_GE, key, limit);
}
inline int lsm_lookup_gt(lsm_iter& iter, lsm_kv key, const lsm_kv* limit = nullptr) {
  return lsm_lookup_selective(iter, LSM_LOOKUP_GT, key, limit);
}
inline int lsm_lookup_le(lsm_iter& iter, lsm_kv key, const lsm_kv* limit = nullptr) {
  return lsm_lookup_selective(iter, LSM_LOOKUP_LE, key, limit);
}
inline int lsm_lookup_lt(lsm_iter& iter, lsm_kv key, const lsm_kv* limit = nullptr) {
  return lsm_lookup_selective(iter, LSM_LOOKUP_LT, key, limit);
}
// As `lsm_lookup_ge` with the key as its limit, but it stops at the newest level that has the key.
int lsm_lookup_eq(lsm_iter& iter, lsm_kv key);
// Goes on in the direction of the last positioning.
int lsm_lookup_next(lsm_iter& iter);

// For merges, under which the levels cannot change: a step without lock, refresh and copies, which
// also stops at deletion markers, and the entry where it lies.
int lsm_lookup_next_raw(lsm_iter& iter);
inline const lsm_mem_node& lsm_iter_entry(const lsm_iter& iter) {
  return iter.cursors[__builtin_ctz(iter.match_mask)].entry;
}
