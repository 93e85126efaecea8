// The filters of a tree's levels. Each merge stores the set of its keys' filter values, at about
// ten bits a key; a selective look-up leaves out the levels whose sets lack its value. One absent
// value in 256 passes. A filter is read when it is first asked. For a tree without filters all of
// this does nothing.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "libkiv_io/bufqueue.h"
#include "libvornik/packing/filter_record.h"
#include "libvornik/packing/golomb.h"
#include "libvornik/trees/lsm.h"

struct lsm_level_filter {
  lsm_filter_record record;
  std::unique_ptr<golomb_index> index;  // Null until it is read.
};

struct lsm_golomb {
  lsm_filter_value_fn filter_value = nullptr;
  std::array<lsm_level_filter, LSM_DISK_LEVELS> levels;  // From level 2 on.
  std::array<kiv_co_mutex, LSM_DISK_LEVELS> load_locks;
  uint64_t lookups = 0;
  uint64_t found = 0;
  uint64_t false_positives = 0;
};

// Gives a tree filters from its next merge on; `lsm_init` does it if the parameters ask.
void lsm_golomb_alloc(lsm& tree, lsm_filter_value_fn filter_value);
// Drops them from memory, and logs how they have done.
void lsm_golomb_free(lsm& tree);

// Both need the tree's lock held for reading. 1 if the level may hold the value, else 0; or the
// failure of reading its filter, which is tried again the next time.
int lsm_golomb_lookup(lsm& tree, int level, uint64_t filter_value);
int lsm_golomb_ctree_read(lsm& tree, int level);
// Reads the filter, which the level must have, once more, for a caller that checks it.
int lsm_golomb_read_index(lsm& tree, int level, std::unique_ptr<golomb_index>& index);

// The header's item. It is taken together with the superblock, and read into a new tree.
std::vector<uint8_t> lsm_golomb_sb_create(const lsm& tree);
void lsm_golomb_sb2bq(const lsm& tree, bufqueue& queue);
int lsm_golomb_sb_parse(lsm& tree, std::span<const uint8_t> bytes);
// The bytes of the filters' pages.
uint64_t lsm_golomb_size(const lsm& tree);

// For merges.

struct lsm_merge_state;

struct lsm_golomb_builder {
  lsm_level_filter filter;
  golomb_encoder encoder;
  uint64_t last = 0;
};

void lsm_golomb_merge_init(const lsm& tree, lsm_merge_state& state);
void lsm_golomb_merge_add(const lsm& tree, lsm_merge_state& state, lsm_kv key);
// Writes the new filter, builds its index, and counts the pages of the old ones as visited.
int lsm_golomb_merge_flush(lsm& tree, lsm_merge_state& state);
// The others need the tree's lock held for writing.
void lsm_golomb_merge_finish(lsm& tree, lsm_merge_state& state);
int lsm_golomb_move(lsm& tree, int from, int to);
// Frees the level's pages too.
int lsm_golomb_ctree_free(lsm& tree, int level);
// Frees the pages of all levels too.
int lsm_golomb_clean(lsm& tree);
