#include "libvornik/trees/merge.h"

#include <algorithm>
#include <cinttypes>
#include <mutex>

#include "libkiv_io/bug.h"
#include "libvornik/trees/batches.h"
#include "libvornik/trees/iterator.h"

namespace {

int level_below(int level) { return std::max(level + 1, LSM_FIRST_DISK_LEVEL); }

// What decides about merges. The frozen tree has none: it is being merged already.
uint64_t merge_size(const lsm& tree, int level) {
  return level == 0 ? tree.c0.bytes : tree.levels[level].size;
}

// The first level from `from` on, and before `end`, that holds anything; else `end`.
int first_filled(const lsm& tree, int from, int end) {
  while (from < end && merge_size(tree, from) == 0) ++from;
  return from;
}

int lsm_merge_co(lsm& tree, int from, int to, lsm_merge_fn function) {
  const int result = function(tree, from, to);
  for (int level = from; level <= to; ++level) {
    KIV_ASSERT(tree.levels[level].merging);
    tree.levels[level].merging = false;
    kiv_co_waitqueue_wakeup_all(tree.levels[level].waitq);
  }
  return result;
}

int lsm_merge_wrapper(lsm& tree, int from, int to) {
  ar_timed_scope timed(tree.merge_stat);
  return tree.merge_fn(tree, from, to);
}

// Takes the levels for a merge. All do so in the same order, so no two wait for each other.
void lsm_merge_async_req(lsm& tree, int from, int to) {
  for (int level = from; level <= to; ++level) {
    lsm_merge_wait(tree, level);
    tree.levels[level].merging = true;
  }
}

void lsm_merge_state_init(lsm& tree, int from, int to, lsm_merge_state& state) {
  state.from = from;
  state.to = to;
  state.last = first_filled(tree, to + 1, LSM_MAX_LEVELS) == LSM_MAX_LEVELS;
  state.result.seq = ++tree.seq;
  for (lsm_mem_tree& batch : state.batches) batch.order = tree.format.order;
  state.packing.order = tree.format.order;
}

// Freezes c0 if the merge has it. From then on nothing changes the merge's levels.
void begin(lsm& tree, int from, int to, lsm_merge_state& state) {
  lsm_merge_state_init(tree, std::max(from, 1), to, state);
  if (from == 0) {
    std::lock_guard writing(tree.lock);
    lsm_mem_tree_move(tree.c0, tree.frozen);
    lsm_level_changed(tree, 0);
    lsm_level_changed(tree, 1);
  }
  lsm_golomb_merge_init(tree, state);
  const uint64_t size = state.from == 1 ? tree.frozen.bytes : tree.levels[state.from].size;
  lsm_log(tree, KIV_LOG_DEBUG, "merge start tree=%s:%d (sz=%" PRIu64 "KB, next=%" PRIu64 "KB)",
          tree.name.c_str(), state.from, size / 1024, tree.levels[state.from + 1].size / 1024);
}

int move_down(lsm& tree, int level, uint32_t seq) {
  lsm_log(tree, KIV_LOG_DEBUG, "move lsm ctree %d to %d", level, level + 1);
  std::lock_guard installing(tree.merge_mutex);
  std::lock_guard writing(tree.lock);
  if (int error = lsm_golomb_move(tree, level, level + 1)) return lsm_store_error(tree, error);
  lsm_set_root(tree, level + 1, tree.levels[level]);
  lsm_set_root(tree, level, {.seq = seq});
  return 0;
}

// Once its first entries show how many a full batch will have. Growing step by step would copy it
// again and again, each time into fresh memory.
void make_room_for_full_batch(lsm_mem_tree& batch) {
  constexpr uint32_t kSampleBytes = 16 << 10;
  constexpr uint32_t kFullBytes = LSM_BATCH_BYTES + 2 * LSM_MAX_KV_LEN;
  if (batch.bytes < kSampleBytes || batch.data_capacity >= kFullBytes) return;
  const auto expected = static_cast<uint32_t>(uint64_t{batch.count} * kFullBytes / batch.bytes);
  arr_mem_tree_allocate(batch, expected + expected / 2, kFullBytes);
}

// Of every key the newest entry, from its node straight into the batch.
int copy_entries(lsm& tree, lsm_merge_state& state) {
  lsm_iter iter;
  lsm_iter_init_ex(tree, iter, state.from, state.to, false, &state.visited);
  int found = lsm_lookup_gt(iter, {});
  for (; found > 0 && !tree.aborting; found = lsm_lookup_next_raw(iter)) {
    const lsm_mem_node& entry = lsm_iter_entry(iter);
    if (state.last && entry.key.deleted) continue;
    if (int error = lsm_merge_add(tree, state, entry.key, entry.value)) return error;
  }
  return found;
}

int rewrite(lsm& tree, int from, int to) {
  if (tree.error) return tree.error;
  ar_timed_scope timed(tree.merge_stat);
  lsm_merge_state state;
  begin(tree, from, to, state);
  return lsm_merge_fini(tree, state, copy_entries(tree, state));
}

int lsm_merge_persist_allocated_nodes(lsm& tree, lsm_merge_state& state) {
  for (const auto [page, count] : std::exchange(state.allocated, {})) {
    if (int error = lsm_space_persist(tree, page, count)) return error;
  }
  return 0;
}

int install(lsm& tree, lsm_merge_state& state) {
  std::lock_guard installing(tree.merge_mutex);
  {
    std::lock_guard writing(tree.lock);
    for (int level = state.from; level < state.to; ++level) {
      lsm_set_root(tree, level, {.seq = state.result.seq});
    }
    lsm_set_root(tree, state.to, state.result);
    lsm_golomb_merge_finish(tree, state);
  }
  const int error = lsm_merge_persist_allocated_nodes(tree, state);
  tree.unpersisted |= error != 0;
  return lsm_store_error(tree, error ? error : lsm_merge_free_visited_nodes(tree, state));
}

int complete(lsm& tree, lsm_merge_state& state) {
  if (tree.aborting) return AR_ERR_CANCELED;
  if (int error = lsm_merge_close_tree(tree, state)) return error;
  if (int error = lsm_golomb_merge_flush(tree, state)) return error;
  lsm_log(tree, KIV_LOG_DEBUG,
          "merge finished tree=%s:%d-%d->%d at offs=%#" PRIx64 " (new sz=%" PRIu64 "KB)",
          tree.name.c_str(), state.from, state.to - 1, state.to, state.result.root,
          state.result.size / 1024);
  return install(tree, state);
}

void lsm_merge_state_fini(lsm_merge_state& state) {
  // After a failure a worker may still be packing.
  kiv_co_join(state.packer);
  state = {};
}

}  // namespace

int lsm_need_merge(const lsm& tree) {
  for (int level = std::min(tree.nr_ctree, tree.nr_max_ctree - 1) - 1; level >= 0; --level) {
    if (merge_size(tree, level) >= tree.levels[level].threshold && level != 1 &&
        !tree.levels[level].merging && !tree.levels[level_below(level)].merging) {
      return level;
    }
  }
  return -1;
}

bool lsm_is_merging(const lsm& tree) {
  return std::any_of(tree.levels.begin(), tree.levels.end(),
                     [](const lsm_level& level) { return level.merging; });
}

void lsm_merge_async_with(lsm& tree, int from, int to, lsm_merge_fn function) {
  KIV_ASSERT(from >= 0 && from < to && to < tree.nr_max_ctree);
  lsm_merge_async_req(tree, from, to);
  const kiv_co_ref merger = kiv_co_create(
      nullptr, [&tree, from, to, function] { return lsm_merge_co(tree, from, to, function); });
  kiv_co_set_name(*merger, "merge lsm %s lvl %d to %d, merge_fn %p", tree.name.c_str(), from, to,
                  reinterpret_cast<void*>(function));
}

void lsm_merge_async_from_to(lsm& tree, int from, int to) {
  lsm_merge_async_with(tree, from, to, lsm_merge_wrapper);
}

void lsm_merge_async(lsm& tree, int level) {
  lsm_merge_async_from_to(tree, level, level_below(level));
}

int lsm_merge_wait(lsm& tree, int level) {
  while (tree.levels[level].merging) kiv_co_waitqueue_wait(tree.levels[level].waitq);
  return tree.error;
}

int lsm_merge_wait_all(lsm& tree) {
  while (lsm_is_merging(tree)) {
    for (int level = 0; level < LSM_MAX_LEVELS; ++level) lsm_merge_wait(tree, level);
  }
  return tree.error;
}

int lsm_merge(lsm& tree, int level) {
  lsm_merge_async(tree, level);
  return lsm_merge_wait(tree, level);
}

int lsm_merge_all(lsm& tree) {
  if (int error = lsm_merge_wait_all(tree)) return error;
  const int last = tree.nr_ctree - 1;
  const int from = first_filled(tree, 0, last);
  if (from == last) return 0;
  const bool full = tree.levels[last].size >= tree.levels[last].threshold;
  lsm_merge_async_from_to(tree, from, std::min(full ? last + 1 : last, tree.nr_max_ctree - 1));
  return lsm_merge_wait_all(tree);
}

int lsm_merge_rewrite(lsm& tree) {
  KIV_ASSERT(tree.merge_fn == lsm_merge_default);
  if (int error = lsm_merge_wait_all(tree)) return error;
  lsm_merge_async_with(tree, 0, tree.nr_ctree - 1, rewrite);
  return lsm_merge_wait_all(tree);
}

void lsm_merge_abort(lsm& tree) {
  tree.aborting = true;
  lsm_merge_wait_all(tree);
}

int lsm_merge_default(lsm& tree, int from, int to) {
  lsm_merge_state state;
  if (int started = lsm_merge_start(tree, from, to, state); started <= 0) return started;
  return lsm_merge_fini(tree, state, copy_entries(tree, state));
}

int lsm_merge_start(lsm& tree, int from, int to, lsm_merge_state& state) {
  KIV_ASSERT(from < tree.nr_ctree && from < to && to < tree.nr_max_ctree);
  if (tree.error) return tree.error;
  if (first_filled(tree, from, to) == to) return 0;
  begin(tree, from, to, state);

  bool must_write = from == 0;
  for (int level = std::max(from, LSM_FIRST_DISK_LEVEL); level < to; ++level) {
    if (tree.levels[level + 1].size != 0) {
      must_write = true;
    } else if (int error = move_down(tree, level, state.result.seq)) {
      return error;
    }
  }
  return must_write;
}

int lsm_merge_add(lsm& tree, lsm_merge_state& state, lsm_kv key, lsm_kv value) {
  lsm_mem_tree_add(state.batches[0], key, value);
  make_room_for_full_batch(state.batches[0]);
  if (tree.golomb) lsm_golomb_merge_add(tree, state, key);
  return state.batches[0].bytes >= LSM_BATCH_BYTES ? lsm_merge_hand_on_leaves(tree, state) : 0;
}

int lsm_merge_fini(lsm& tree, lsm_merge_state& state, int result) {
  result = lsm_store_error(tree, result < 0 ? result : complete(tree, state));
  lsm_merge_state_fini(state);
  return tree.space.merge_fini ? tree.space.merge_fini(result) : result;
}

int lsm_merge_free_visited_nodes(lsm& tree, lsm_merge_state& state) {
  // The cursors of several levels have reported in turns, so neighbours are apart in the list.
  std::sort(state.visited.begin(), state.visited.end(),
            [](const lsm_page_run& a, const lsm_page_run& b) { return a.page < b.page; });
  lsm_nodes runs;
  for (const auto [page, count] : std::exchange(state.visited, {}))
    lsm_nodes_join(runs, page, count);
  for (const auto [page, count] : runs) {
    if (int error = lsm_space_free(tree, page, count)) return error;
  }
  return 0;
}
