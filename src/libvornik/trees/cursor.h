// A position in one level of a tree. Iterators combine one cursor for each level; a map with a view
// of its own may do so too. Cursors are moved with the tree's lock held for reading, or by a merge
// that covers their level.
#pragma once

#include <array>
#include <cstdint>

#include "libvornik/packing/filter_record.h"
#include "libvornik/trees/lsm.h"

inline constexpr uint32_t LSM_MAX_DEPTH = 16;

struct lsm_ctree_iter;
// Drops the entry and the pages, and reports none of them as visited.
inline void lsm_ctree_iter_release(lsm_ctree_iter& cursor);

struct lsm_ctree_iter {
  lsm_ctree_iter() {}
  lsm_ctree_iter(const lsm_ctree_iter&) = delete;
  lsm_ctree_iter& operator=(const lsm_ctree_iter&) = delete;
  ~lsm_ctree_iter() { lsm_ctree_iter_release(*this); }

  // Empty without one. Its bytes must not be read once the cursor is stale.
  lsm_mem_node entry;

  // The rest is the cursor's own.
  struct step {
    ar_page* page;   // Referenced.
    uint32_t child;  // In a directory: the entry that leads on.
  };
  lsm* tree = nullptr;
  lsm_nodes* visited = nullptr;
  uint64_t version = 0;
  int level = 0;
  uint32_t depth = 0;
  std::array<step, LSM_MAX_DEPTH> path;  // From the root down; set up to `depth`.
};

// One search in several levels, whose reads overlap. The key's bytes outlive the wait.
struct lsm_ctree_lookup_req {
  lsm_lookup_mode mode = LSM_LOOKUP_GE;
  lsm_kv key;
  uint8_t read_flags = LSM_IO_CLASS;
  // Only the key itself is wanted: a cursor may stay without an entry where its level lacks it.
  bool exact = false;
  uint32_t pending = 0;
  int error = 0;
  kiv_coroutine* waiter = nullptr;
};

// With `visited`, the cursor adds to it the pages of every node that it leaves.
inline void lsm_ctree_iter_init(lsm_ctree_iter& cursor, lsm& tree, int level,
                                lsm_nodes* visited = nullptr) {
  KIV_ASSERT(level >= 0 && level < LSM_MAX_LEVELS);
  lsm_ctree_iter_release(cursor);
  cursor.tree = &tree;
  cursor.visited = visited;
  cursor.level = level;
  cursor.version = tree.levels[level].version;
}

inline void lsm_ctree_iter_release(lsm_ctree_iter& cursor) {
  while (cursor.depth != 0) ar_page_put(cursor.path[--cursor.depth].page);
  cursor.entry.key = cursor.entry.value = {};
}

// Whether the level has changed since the cursor was last positioned. It must not step then.
inline bool lsm_ctree_iter_is_stale(const lsm_ctree_iter& cursor) {
  return cursor.version != cursor.tree->levels[cursor.level].version;
}

// Leaves the cursor without an entry, as if its level, as it is now, had none to find.
inline void lsm_ctree_skip(lsm_ctree_iter& cursor) {
  if (lsm_ctree_iter_is_stale(cursor)) {
    lsm_ctree_iter_init(cursor, *cursor.tree, cursor.level, cursor.visited);
  }
  cursor.entry.key = {};
}

// A `scattered` search is not expected to go on with the neighbours of what it finds.
inline void lsm_ctree_lookup_init(lsm_ctree_lookup_req& request, lsm_lookup_mode mode, lsm_kv key,
                                  bool scattered = false) {
  request = {.mode = mode, .key = key};
  if (scattered) request.read_flags |= AR_READ_SCATTERED;
}
// Positions the cursor in what its level holds now: at once, or, where a page has to be read, by
// the end of `lsm_ctree_lookup_wait`, which must follow. The lock is held for reading until then.
void lsm_ctree_lookup(lsm_ctree_lookup_req& request, lsm_ctree_iter& cursor);
// Gives 0, or the failure of one of the cursors.
int lsm_ctree_lookup_wait(lsm_ctree_lookup_req& request);

int lsm_ctree_next_leaf(lsm_ctree_iter& cursor, bool forward);
// Steps forwards (`direction` >= 0) or backwards, if there is an entry. Gives 0, with or without an
// entry afterwards, or an error.
inline int lsm_ctree_next(lsm_ctree_iter& cursor, int direction) {
  const bool forward = direction >= 0;
  if (cursor.entry.empty() || lsm_mem_node_step(cursor.entry, forward)) return 0;
  return cursor.depth == 0 ? 0 : lsm_ctree_next_leaf(cursor, forward);
}
