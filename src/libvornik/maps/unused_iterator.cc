#include "libvornik/maps/unused_iterator.h"

#include <algorithm>
#include <shared_mutex>
#include <span>

#include "libkiv_io/bug.h"
#include "libvornik/error.h"
#include "libvornik/trees/merge.h"

namespace {

constexpr uint32_t STEPS_PER_TURN = 10000;

std::span<lsm_ctree_iter> cursors_of(lsm_umap_iter& iter) {
  return {iter.cursors.data() + iter.first_level, iter.cursors.data() + iter.last_level + 1};
}

// Puts the cursors, or the stale ones, on their first records that end after the position.
int position_cursors(lsm_umap_iter& iter, bool only_stale) {
  const umap_key key = umap_ext2ondisk({.offset = iter.position});
  lsm_ctree_lookup_req request;
  lsm_ctree_lookup_init(request, LSM_LOOKUP_GE, lsm_kv(key));
  for (lsm_ctree_iter& cursor : cursors_of(iter)) {
    if (only_stale && !lsm_ctree_iter_is_stale(cursor)) continue;
    lsm_ctree_lookup(request, cursor);
    ++iter.steps_since_yield;
  }
  return lsm_ctree_lookup_wait(request);
}

// Steps the cursors past the records that end at or before the position.
int catch_up(lsm_umap_iter& iter) {
  for (lsm_ctree_iter& cursor : cursors_of(iter)) {
    while (!cursor.entry.empty() && lsm_key2umap_ext(cursor.entry.key).end() <= iter.position) {
      if (const int result = lsm_ctree_next(cursor, 1)) return result;
      if (++iter.steps_since_yield >= STEPS_PER_TURN) {
        iter.steps_since_yield = 0;
        kiv_co_schedule();
      }
    }
  }
  return 0;
}

// The piece that starts first. Of several the newest level has it, and it ends where the record of
// a newer level begins.
umap_ext select_min(lsm_umap_iter& iter) {
  umap_ext piece;
  for (const lsm_ctree_iter& cursor : cursors_of(iter)) {
    if (cursor.entry.empty()) continue;
    const umap_ext record = lsm_key2umap_ext(cursor.entry.key);
    const uint64_t start = std::max(record.offset, iter.position);
    const uint64_t newer_start = piece.length != 0 ? piece.offset : UINT64_MAX;
    if (start >= newer_start) continue;
    piece = record;
    piece.offset = start;
    piece.length = std::min(record.end(), newer_start) - start;
  }
  return piece;
}

// Finds the next wanted piece from the position on. The lock is held for reading.
int find_piece(lsm_umap_iter& iter, uint64_t range_end, bool cursors_are_placed) {
  if (const int result = position_cursors(iter, cursors_are_placed)) return result;
  do {
    if (const int result = catch_up(iter)) return result;
    iter.piece = select_min(iter);
    if (iter.piece.length == 0 || iter.piece.offset >= range_end) return 0;
    // The tree's own check cannot tell a deletion from a directory's key, which may be deallocated.
    if (iter.piece.deleted && iter.piece.deallocated) {
      lsm_log(*iter.map, KIV_LOG_ERROR, "a record is both deleted and deallocated. corruption?");
      return AR_ERR_CORRUPTED;
    }
    iter.position = std::min(iter.piece.end(), range_end);
  } while (iter.piece.deleted && iter.skip_deleted && iter.position < range_end);
  iter.piece.length = iter.position - iter.piece.offset;
  return !(iter.piece.deleted && iter.skip_deleted);
}

int lookup(lsm_umap_iter& iter, uint64_t range_start, uint64_t range_end, bool cursors_are_placed) {
  int found = 0;
  if (iter.position >= range_start && iter.position < range_end) {
    const std::shared_lock guard(iter.map->lock);
    found = find_piece(iter, range_end, cursors_are_placed);
  }
  if (found <= 0) lsm_umap_iter_reset(&iter);
  return found;
}

// Lengthens `run` by the piece that follows it, if they are alike.
bool try_to_glue_extents(const lsm_umap& map, umap_ext& run, const umap_ext& piece) {
  if (run.end() != piece.offset || run.deleted != piece.deleted ||
      run.deallocated != piece.deallocated ||
      (run.commit_seq < map.reuse_seq) != (piece.commit_seq < map.reuse_seq) ||
      piece.length > map.format.max_ext_len - run.length) {
    return false;
  }
  run.length += piece.length;
  run.commit_seq = std::max(run.commit_seq, piece.commit_seq);
  return true;
}

int write_run(lsm_umap& map, lsm_merge_state& state, const umap_ext& run) {
  if (run.length == 0) return 0;
  const umap_key key = umap_ext2ondisk(run);
  return lsm_merge_add(map, state, {key.data(), key.size(), run.deleted}, {});
}

int merge_pieces(lsm_umap& map, lsm_merge_state& state) {
  lsm_umap_iter iter;
  lsm_umap_iter_init_ex(&map, &iter, state.from, state.to, state.last, &state.visited);
  umap_ext run;
  int found = lsm_umap_lookup_ge(&iter, 0);
  for (; found > 0 && !map.aborting; found = lsm_umap_lookup_next(&iter)) {
    if (run.length != 0 && try_to_glue_extents(map, run, iter.piece)) continue;
    if (const int result = write_run(map, state, run); result < 0) return result;
    run = iter.piece;
  }
  return found == 0 ? write_run(map, state, run) : std::min(found, 0);
}

}  // namespace

lsm_umap_iter::lsm_umap_iter(lsm_umap* its_map) { lsm_umap_iter_init(its_map, this); }

lsm_umap_iter::~lsm_umap_iter() { lsm_umap_iter_release(this); }

void lsm_umap_iter_init_ex(lsm_umap* map, lsm_umap_iter* iter, int first_level, int last_level,
                           bool skip_deleted, lsm_nodes* visited) {
  lsm_umap_iter_release(iter);
  iter->map = map;
  iter->skip_deleted = skip_deleted;
  iter->first_level = first_level;
  iter->last_level = last_level;
  for (int level = first_level; level <= last_level; ++level) {
    lsm_ctree_iter_init(iter->cursors[level], *map, level, visited);
  }
  ++map->pending_iters;
}

void lsm_umap_iter_reset(lsm_umap_iter* iter) {
  for (lsm_ctree_iter& cursor : cursors_of(*iter)) lsm_ctree_iter_release(cursor);
  iter->piece = {};
}

void lsm_umap_iter_release(lsm_umap_iter* iter) {
  if (iter->map == nullptr) return;
  lsm_umap_iter_reset(iter);
  --iter->map->pending_iters;
  iter->map = nullptr;
}

int lsm_umap_lookup_ge_in_range(lsm_umap_iter* iter, uint64_t offset, uint64_t range_start,
                                uint64_t range_end) {
  if (const int result = lsm_delayed_decrypt(*iter->map)) {
    lsm_umap_iter_reset(iter);
    return result;
  }
  iter->position = offset;
  return lookup(*iter, range_start, range_end, false);
}

int lsm_umap_lookup_next_in_range(lsm_umap_iter* iter, uint64_t range_start, uint64_t range_end) {
  return iter->piece.length != 0 ? lookup(*iter, range_start, range_end, true) : 0;
}

int lsm_umap_merge(lsm& tree, int from, int to) {
  lsm_log(tree, KIV_LOG_DEBUG, "merge %s lvl=%d to %d", tree.name.c_str(), from, to);
  lsm_merge_state state;
  if (const int started = lsm_merge_start(tree, from, to, state); started <= 0) return started;
  return lsm_merge_fini(tree, state, merge_pieces(*lsm2umap(&tree), state));
}
