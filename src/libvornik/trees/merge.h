// Merges: a coroutine reads a range of levels, writes what it finds as the new tree of the last
// of them, and empties the others. Merges whose ranges are apart run side by side. One that fails
// installs nothing, and leaves its error with the tree.
#pragma once

#include <array>
#include <cstdint>

#include "libkiv_io/coroutine.h"
#include "libvornik/packing/node.h"
#include "libvornik/trees/filters.h"
#include "libvornik/trees/lsm.h"

// Those that wait give the tree's stored error.

// The deepest level that has outgrown its threshold and can be merged now, or -1.
int lsm_need_merge(const lsm& tree);
bool lsm_is_merging(const lsm& tree);

// Waits until no other merge has the levels, and queues a coroutine that calls `function`.
void lsm_merge_async_with(lsm& tree, int from, int to, lsm_merge_fn function);
// The same with the tree's own merge.
void lsm_merge_async_from_to(lsm& tree, int from, int to);
// The same for one level and the next on disk.
void lsm_merge_async(lsm& tree, int level);
int lsm_merge_wait(lsm& tree, int level);
int lsm_merge_wait_all(lsm& tree);
// `lsm_merge_async` and `lsm_merge_wait`.
int lsm_merge(lsm& tree, int level);
// Merges all levels into the last, and waits.
int lsm_merge_all(lsm& tree);
// The same, but the last level is written anew in any case, and so gets its filter. Not for a map
// with a merge of its own.
int lsm_merge_rewrite(lsm& tree);
// Ends the running merges, and all later ones, with AR_ERR_CANCELED, and waits.
void lsm_merge_abort(lsm& tree);

int lsm_merge_default(lsm& tree, int from, int to);

// The steps of a merge, for a map that has its own:
//
//     lsm_merge_state state;
//     if (int started = lsm_merge_start(tree, from, to, state); started <= 0) return started;
//     // Walk state.from to state.to to their ends, with cursors that report to state.visited,
//     // until tree.aborting; lsm_merge_add each entry that is to stay.
//     return lsm_merge_fini(tree, state, result);

// A batch of entries is written when it holds so many bytes.
inline constexpr uint32_t LSM_BATCH_BYTES = 1 << 20;

struct lsm_merge_state {
  int from = 0;  // 1 once c0 is frozen.
  int to = 0;
  bool last = false;  // No level beyond `to` has a tree, so deletion markers have nothing to hide.
  lsm_nodes visited;  // What is freed at the end.

  // The rest is the merge's own.
  lsm_ctree result;
  lsm_nodes allocated;
  // Batch 0 collects the leaves' entries, each further one the directory of the one before.
  std::array<lsm_mem_tree, 17> batches;
  int batch_levels = 0;  // One past the highest that has been given an entry of a directory.
  lsm_golomb_builder golomb;
  // While batch 0 fills, a worker packs the one before it.
  lsm_mem_tree packing;
  lsm_packed_nodes packed;
  kiv_co_ref packer;
};

// Freezes c0, and moves down the trees that need no writing. 1: `lsm_merge_fini` must follow.
// 0: nothing is left to do. Or an error.
int lsm_merge_start(lsm& tree, int from, int to, lsm_merge_state& state);
// Adds the next entry to batch 0 and to the filter, and flushes the batch when it is full.
int lsm_merge_add(lsm& tree, lsm_merge_state& state, lsm_kv key, lsm_kv value);
// Unless `result` is a failure or the tree is aborting: writes the rest, installs the new tree,
// persists its pages and frees the old ones. Gives the merge's result.
int lsm_merge_fini(lsm& tree, lsm_merge_state& state, int result);
// Frees `state.visited`, up to the first failure.
int lsm_merge_free_visited_nodes(lsm& tree, lsm_merge_state& state);
