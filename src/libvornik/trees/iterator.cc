#include "libvornik/trees/iterator.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <shared_mutex>

#include "libkiv_io/bug.h"
#include "libkiv_io/coroutine.h"
#include "libvornik/trees/filters.h"

namespace {

constexpr uint32_t kStepsPerTurn = 10000;
constexpr uint32_t kDiskLevels = ~uint32_t{0} << LSM_FIRST_DISK_LEVEL;

uint32_t bit(int level) { return uint32_t{1} << level; }
int lowest_level(uint32_t mask) { return std::countr_zero(mask); }

// One past the iterator's last level that has ever been in use.
int end_level(const lsm_iter& iter) { return std::min(iter.last_level + 1, iter.tree->nr_ctree); }

bool is_empty(const lsm& tree, int level) {
  if (level >= LSM_FIRST_DISK_LEVEL) return tree.levels[level].root == LSM_NO_ROOT;
  return lsm_mem_tree_empty(level == 0 ? tree.c0 : tree.frozen);
}

// `original` may be the buffer's last copy.
lsm_kv lsm_key_dup(lsm_kv_buffer& buffer, lsm_kv original) {
  const bool is_long = original.len > buffer.few.size();
  if (is_long && original.len > buffer.many.size()) buffer.many.resize(original.len);
  uint8_t* to = is_long ? buffer.many.data() : buffer.few.data();
  if (original.len != 0) std::memmove(to, original.data, original.len);
  return {to, original.len, original.deleted};
}

void lsm_key_free(lsm_kv_buffer& buffer) { buffer.many = std::vector<uint8_t>(); }

int fail(lsm_iter& iter, int error) {
  lsm_iter_reset(iter);
  return error;
}

// Whether `order`, of one key against another, puts the first behind in the iterator's direction.
bool is_behind(const lsm_iter& iter, int order) { return iter.mode > 0 ? order > 0 : order < 0; }

// Finds the levels that stand on the nearest key; the lowest of them has its newest entry.
int lsm_iter_select_min(lsm_iter& iter) {
  if (iter.steps_since_yield >= kStepsPerTurn) {
    iter.steps_since_yield = 0;
    kiv_co_schedule();
  }
  iter.match_mask = 0;
  if (iter.live_mask == 0) return 0;

  const lsm_order& order = iter.tree->format.order;
  const lsm_mem_node* best = &iter.cursors[lowest_level(iter.live_mask)].entry;
  uint32_t matches = bit(lowest_level(iter.live_mask));
  for (uint32_t rest = iter.live_mask ^ matches; rest != 0; rest &= rest - 1) {
    const lsm_mem_node& entry = iter.cursors[lowest_level(rest)].entry;
    const int rank = order.compare(best->head, best->key, entry.head, entry.key);
    if (rank == 0) {
      matches |= bit(lowest_level(rest));
    } else if (is_behind(iter, rank)) {
      best = &entry;
      matches = bit(lowest_level(rest));
    }
  }
  if (iter.has_limit &&
      is_behind(iter, order.compare(best->head, best->key, iter.limit_head, iter.limit))) {
    return 0;
  }
  iter.match_mask = matches;
  return 1;
}

// Waits for the cursors of `levels`, and notes which of them have an entry.
int collect(lsm_iter& iter, lsm_ctree_lookup_req& request, uint32_t levels) {
  if (int error = lsm_ctree_lookup_wait(request)) return error;
  iter.steps_since_yield += std::popcount(levels);
  iter.live_mask &= ~levels;
  iter.match_mask &= ~levels;
  for (; levels != 0; levels &= levels - 1) {
    const int level = lowest_level(levels);
    if (!iter.cursors[level].entry.empty()) iter.live_mask |= bit(level);
  }
  iter.version = iter.tree->version;
  return 0;
}

// Puts the cursors of the levels that have changed behind the current key.
int lsm_iter_refresh(lsm_iter& iter) {
  lsm_ctree_lookup_req request;
  lsm_ctree_lookup_init(request, iter.mode > 0 ? LSM_LOOKUP_GT : LSM_LOOKUP_LT, iter.key);
  uint32_t stale = 0;
  for (int level = iter.first_level; level < end_level(iter); ++level) {
    if (!lsm_ctree_iter_is_stale(iter.cursors[level])) continue;
    lsm_ctree_lookup(request, iter.cursors[level]);
    stale |= bit(level);
  }
  return collect(iter, request, stale);
}

bool stands_on_limit(const lsm_iter& iter, const lsm_mem_node& entry) {
  return !entry.empty() &&
         iter.tree->format.order.compare(entry.head, entry.key, iter.limit_head, iter.limit) == 0;
}

// Positions the cursors and selects. An `exact` search needs no level beyond one that has its key.
int search(lsm_iter& iter, lsm_kv key, bool exact) {
  lsm& tree = *iter.tree;
  KIV_ASSERT(!iter.selective || key.len != 0);
  const bool filtered = iter.selective && tree.golomb;
  const uint64_t filter_value = filtered ? tree.golomb->filter_value(key) : 0;
  const int end = end_level(iter);
  for (int level = iter.first_level; level < end; ++level) lsm_ctree_skip(iter.cursors[level]);
  iter.live_mask = 0;

  lsm_ctree_lookup_req request;
  lsm_ctree_lookup_init(request, iter.mode, key, exact || filtered);
  request.exact = exact;
  uint32_t searched = 0;
  int passes = 1;
  for (int level = iter.first_level; level < end && passes >= 0; ++level) {
    if (is_empty(tree, level)) continue;
    if (filtered) passes = lsm_golomb_lookup(tree, level, filter_value);
    if (passes <= 0) continue;
    lsm_ctree_lookup(request, iter.cursors[level]);
    searched |= bit(level);
    if (exact && stands_on_limit(iter, iter.cursors[level].entry)) break;
  }
  const int error = collect(iter, request, searched);
  if (passes < 0 || error) return fail(iter, passes < 0 ? passes : error);

  const int found = lsm_iter_select_min(iter);
  if (filtered && (searched ^ iter.match_mask) & kDiskLevels) ++tree.golomb->false_positives;
  return found;
}

bool is_hidden(const lsm_iter& iter) {
  return iter.skip_deleted && lsm_iter_entry(iter).key.deleted;
}

// Passes over deletion markers, and gives the caller its copies.
int present(lsm_iter& iter, int found) {
  while (found > 0 && is_hidden(iter)) found = lsm_lookup_next_raw(iter);
  if (found <= 0) return found;
  const lsm_mem_node& entry = lsm_iter_entry(iter);
  iter.key = lsm_key_dup(iter.key_buffer, entry.key);
  iter.value = lsm_key_dup(iter.value_buffer, entry.value);
  return 1;
}

int position(lsm_iter& iter, lsm_lookup_mode mode, lsm_kv key, const lsm_kv* limit, bool exact) {
  lsm& tree = *iter.tree;
  if (tree.encrypted_c0 && iter.first_level == 0) {
    if (int error = lsm_delayed_decrypt(tree)) return fail(iter, error);
  }
  iter.mode = mode;
  iter.has_limit = limit != nullptr;
  if (limit) {
    iter.limit = lsm_key_dup(iter.limit_buffer, *limit);
    iter.limit_head = tree.format.order.head(iter.limit);
  }
  std::shared_lock reading(tree.lock);
  const int found = search(iter, key, exact);
  if (exact && found > 0 && is_hidden(iter)) {
    iter.match_mask = 0;
    return 0;
  }
  return present(iter, found);
}

}  // namespace

lsm_iter::lsm_iter(lsm& its_tree) { lsm_iter_init(its_tree, *this); }
lsm_iter::~lsm_iter() { lsm_iter_release(*this); }

void lsm_iter_init_ex(lsm& tree, lsm_iter& iter, int first_level, int last_level, bool skip_deleted,
                      lsm_nodes* visited) {
  lsm_iter_release(iter);
  iter.tree = &tree;
  iter.first_level = first_level;
  iter.last_level = last_level;
  iter.skip_deleted = skip_deleted;
  for (int level = first_level; level <= last_level; ++level) {
    lsm_ctree_iter_init(iter.cursors[level], tree, level, visited);
  }
  ++tree.pending_iters;
}

void lsm_iter_reset(lsm_iter& iter) {
  for (lsm_ctree_iter& cursor : iter.cursors) lsm_ctree_iter_release(cursor);
  iter.live_mask = iter.match_mask = 0;
}

void lsm_iter_release(lsm_iter& iter) {
  if (!iter.tree) return;
  lsm_iter_reset(iter);
  lsm_iter_clear_limit(iter);
  for (lsm_kv_buffer* buffer : {&iter.key_buffer, &iter.value_buffer, &iter.limit_buffer}) {
    lsm_key_free(*buffer);
  }
  --iter.tree->pending_iters;
  iter.tree = nullptr;
}

int lsm_lookup_selective(lsm_iter& iter, lsm_lookup_mode mode, lsm_kv key, const lsm_kv* limit) {
  return position(iter, mode, key, limit, false);
}

int lsm_lookup_eq(lsm_iter& iter, lsm_kv key) {
  return position(iter, LSM_LOOKUP_GE, key, &key, true);
}

int lsm_lookup_next(lsm_iter& iter) {
  if (lsm_iter_empty(iter)) return 0;
  std::shared_lock reading(iter.tree->lock);
  if (iter.version != iter.tree->version) {
    if (int error = lsm_iter_refresh(iter)) return fail(iter, error);
  }
  return present(iter, lsm_lookup_next_raw(iter));
}

int lsm_lookup_next_raw(lsm_iter& iter) {
  // Stepping every level that stands on the key is what drops its older entries.
  for (uint32_t rest = iter.match_mask; rest != 0; rest &= rest - 1) {
    lsm_ctree_iter& cursor = iter.cursors[lowest_level(rest)];
    if (int error = lsm_ctree_next(cursor, iter.mode)) return fail(iter, error);
    if (cursor.entry.empty()) iter.live_mask &= ~bit(cursor.level);
    ++iter.steps_since_yield;
  }
  return lsm_iter_select_min(iter);
}
