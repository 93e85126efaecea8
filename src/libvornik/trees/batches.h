// How a merge writes its tree: bottom up, from batches of about a MiB for each height.
#pragma once

#include "libvornik/trees/merge.h"

// Writes a batch as nodes, enters them into the batch above, and goes on with that if it is full.
// A failure becomes the tree's error.
int lsm_merge_flush_batch(lsm& tree, lsm_merge_state& state, int batch);
// The same for batch 0, but a worker packs it while the caller goes on. The next call of any of
// these functions writes it.
int lsm_merge_hand_on_leaves(lsm& tree, lsm_merge_state& state);
// Writes what is left in all batches, and sets the result's root.
int lsm_merge_close_tree(lsm& tree, lsm_merge_state& state);
