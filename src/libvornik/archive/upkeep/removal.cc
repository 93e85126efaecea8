// Removing a slice, and emptying the open one. Each is one transaction and one commit.
#include "libvornik/archive/upkeep/removal.h"

#include <mutex>
#include <vector>

#include "libvornik/archive/items/items.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/session/commit.h"
#include "libvornik/archive/session/giving_back.h"
#include "libvornik/archive/session/slice_changes.h"
#include "libvornik/archive/slices/slice_map.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/state/admission.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/archive/upkeep/holes.h"
#include "libvornik/archive/upkeep/name_walk.h"
#include "libvornik/archive/upkeep/sweep.h"

namespace {

// The records of one chain, but for the slice that is to go.
struct chain_rest {
  std::vector<uint32_t> live;
  std::vector<uint32_t> deleted;
  uint32_t highest = 0;  // With that slice.
};

int list_chain_without(archive* ar, const ar_slice& slice, chain_rest* chain) {
  return ar_slice_map_walk(ar->maps->slices, [&](const ar_slice& record) {
    if (record.base_id != slice.base_id) return;
    chain->highest = record.id;
    if (record.id != slice.id) (record.deleted ? chain->deleted : chain->live).push_back(record.id);
  });
}

// A transaction keeps no other writer out, so the items are shut for as long as it runs.
int change_without_items(archive* ar, const char* action, const std::function<int()>& change) {
  {
    const ar_commit_locks locks(ar);
    if (const uint32_t open = ar->items->open_count()) {
      ar_item_log(KIV_LOG_ERROR, ar, "can't %s: %u items are open", action, open);
      return AR_ERR_INVALID_PARAMS;
    }
    ar->items->set_frozen(true);
    archive_flush_items(ar, true);
  }
  ar_transaction transaction(ar);
  int result = archive_get_write_error(ar);
  if (result == 0) result = change();
  ar->items->set_frozen(false);
  return transaction.finish(result);
}

int remove_slice(archive* ar, ar_slice slice, chain_rest chain, ar_progress* progress) {
  // Listings are refused from here on, before the first entry goes.
  slice.deleted = true;
  int result = ar->slices->store(slice);
  if (result == 0) result = ar->slices->recount();
  if (result == 0) result = ar_sweep(ar, slice.base_id, chain.highest, chain.live, progress);
  if (result < 0) return result;

  chain.deleted.push_back(slice.id);
  for (const uint32_t id : chain.deleted) {
    if (!chain.live.empty() && id < chain.live.back()) continue;
    if (result = ar->slices->erase(id); result < 0) return result;
  }
  return ar->slices->recount();
}

int empty_open_slice(archive* ar, const chain_rest& chain) {
  ar_slice& slice = ar->slices->current();
  const int result = ar_sweep(ar, slice.base_id, slice.id, chain.live, nullptr);
  if (result < 0) return result;
  slice.user_size = slice.compr_size = slice.data_size = 0;
  slice.items_added = slice.items_changed = slice.items_removed = 0;
  return slice.type == AR_SLICE_DIFFERENTIAL ? ar_slice_start_differential(ar) : 0;
}

}  // namespace

int ar_slice_rm_locked(archive* ar, uint32_t slice_id, ar_progress* progress) {
  ar_slice slice;
  int result = ar_require_map_key(ar);
  if (result == 0) result = archive_slice_query(ar, slice_id, &slice);
  if (result < 0) return result;
  if (const uint32_t open = ar->slices->current().id; open != 0 && open != slice_id) {
    ar_item_log(KIV_LOG_ERROR, ar, "can't remove slice %u: slice %u is being written", slice_id,
                open);
    return AR_ERR_INVALID_PARAMS;
  }

  chain_rest chain;
  if (result = list_chain_without(ar, slice, &chain); result < 0) return result;
  result = change_without_items(ar, "remove slice",
                                [&] { return remove_slice(ar, slice, chain, progress); });
  if (result == 0) result = commit(ar, "slice_rm", 0);
  if (result < 0) return result;
  ar_item_log(KIV_LOG_INFO, ar, "removed slice %u", slice_id);

  if (ar_holes_are_due(ar)) result = ar_punch_holes_locked(ar);
  if (result == AR_ERR_NOT_SUPPORTED) result = archive_get_write_error(ar);
  if (result < 0) return result;
  ar_progress_complete(progress);
  return 0;
}

int archive_slice_rm(archive* ar, uint32_t slice_id, ar_progress* progress) {
  const std::lock_guard lock(ar->slices->mutex);
  const int result = archive_check_write_allowed(ar);
  return result < 0 ? result : ar_slice_rm_locked(ar, slice_id, progress);
}

int archive_slice_cleanup(archive* ar) {
  const std::lock_guard lock(ar->slices->mutex);
  int result = archive_check_write_allowed(ar);
  if (result == 0) result = ar_require_map_key(ar);
  if (result < 0) return result;
  if (!archive_slice_unfinished(ar)) {
    ar_item_log(KIV_LOG_ERROR, ar, "can't clean up slice: none is being written");
    return AR_ERR_NOT_CURRENT_SLICE;
  }

  chain_rest chain;
  if (result = list_chain_without(ar, ar->slices->current(), &chain); result < 0) return result;
  result = change_without_items(ar, "clean up slice", [&] { return empty_open_slice(ar, chain); });
  if (result < 0) return result;
  return commit(ar, "after_cleanup", AR_COMMIT_FLUSH | AR_COMMIT_ADVANCE_REUSE);
}
