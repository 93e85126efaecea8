#include "libvornik/archive/session/commit.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/session/autocommit.h"
#include "libvornik/archive/session/giving_back.h"
#include "libvornik/archive/session/header_writer.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/key_map.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/state/statistics.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/engine/volume_identity.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/maps/notary_map.h"
#include "libvornik/maps/unused_map.h"
#include "libvornik/trees/merge.h"

namespace {

// All but the unused-space map, which their merges change and which therefore comes after them.
std::array<lsm*, 8> other_maps(const archive* ar) {
  const ar_maps& maps = *ar->maps;
  return {maps.items, maps.data,   maps.segments, maps.links,
          maps.dedup, maps.slices, maps.keys,     maps.notary};
}

bool commit_is_required(const archive* ar, uint32_t flags) {
  return ar->transactions->dirty() || ((flags & AR_COMMIT_FLUSH) != 0 && ar_is_merging(ar)) ||
         ((flags & AR_COMMIT_ADVANCE_REUSE) != 0 && ar->io->mode == AR_MODE_APPEND);
}

bool failure_is_injected(archive* ar) {
  uint32_t& countdown = ar->settings->autocommit.fail_countdown;
  if (countdown == 0 || --countdown != 0) return false;
  kiv_log(KIV_LOG_ERROR, "ar#%u: autocommit failed (fail was injected)", ar->io->id);
  ar->transactions->replace_write_error(AR_ERR_SIMULATED_FAULT);
  return true;
}

// Without slices the maps hold only deletion markers, and what these hide. That space goes back.
int empty_maps(archive* ar) {
  for (lsm* map : other_maps(ar)) {
    if (map == ar->maps->keys) continue;
    if (const int result = lsm_merge_all(*map)) return result;
    const int found = lsm_non_empty(*map);
    if (found < 0) return found;
    if (found > 0) {
      lsm_log(*map, KIV_LOG_ERROR, "is not empty although the archive has no slices");
      return AR_ERR_CORRUPTED;
    }
  }
  return 0;
}

// Before the first commit only the map of keys has entries. Its pages would lie before the header,
// and what a crash left of them could not be told from a backup: so a header of its own size takes
// the keys of hundreds of users.
bool fits_into_first_header(const archive* ar, const lsm* map) {
  constexpr uint64_t kRoom = 256 << 10;
  const ar_io* io = ar->io.get();
  return io->delete_on_close && !ar_io_is_object_storage(io) && map == ar->maps->keys &&
         map->c0.bytes <= std::min(kRoom, io->split_size / 2);
}

int flush_changes(archive* ar) {
  const int notarised = lsm_notary_tree_flush(ar->maps->notary);
  ar->transactions->record(notarised);
  archive_flush_items(ar, true);
  if (const int error = archive_get_write_error(ar)) return error;
  if (const int result = ar_slice_update_last_segment(ar)) return result;
  for (lsm* map : other_maps(ar)) {
    const int result = fits_into_first_header(ar, map) ? lsm_merge_wait(*map, 0) : lsm_flush(*map);
    if (result != 0) return result;
  }
  return ar->slices->count() == 0 ? empty_maps(ar) : 0;
}

// It carries the sequence of the coming commit, so nothing overwrites it before that is durable.
int unuse_cur_hdr(archive* ar) {
  const ar_ci& current = ar->position->committed;
  if (current.hdr_offs == ar->position->first_hdr_offs) return 0;
  return ar_space_free(ar, {current.hdr_offs / AR_PAGE_SIZE,
                            (current.hdr_offs + current.hdr_length) / AR_PAGE_SIZE});
}

// Merges may go on writing, but none installs its tree, and so none takes or frees space.
int write_header_between_merges(archive* ar, uint32_t flags) {
  std::vector<std::unique_lock<kiv_co_mutex>> merges;
  for (lsm* map : other_maps(ar)) merges.emplace_back(map->merge_mutex);

  lsm& unused = *ar->maps->unused;
  if (const int result = lsm_flush(unused)) return result;
  const std::lock_guard writes(ar->space->write_mutex);
  const std::lock_guard last_merge(unused.merge_mutex);
  // A merge that we have waited for may have failed with its space half settled.
  if (const int error = archive_get_write_error(ar)) return error;
  ar->transactions->mark_clean();
  return archive_hdr_write(ar, flags);
}

// The maps are encrypted as soon as there is a key. If that were lost with this process, so would
// be all that the archive has ever held.
int require_stored_key(archive* ar) {
  if (ar->keys->alg() == AR_ENCR_NONE || archive_get_write_error(ar) != 0) return 0;
  const int found = ar_key_map_has_keys(ar);
  if (found != 0) return ar->transactions->record(std::min(found, 0));
  kiv_log(KIV_LOG_ERROR, "ar#%u: can't commit: no password or public key holds the encryption key",
          ar->io->id);
  return AR_ERR_PASSWORD_REQUIRED;
}

int commit_body(archive* ar, uint32_t flags) {
  if (const int result = flush_changes(ar)) return result;
  if (const int result = unuse_cur_hdr(ar)) return result;
  if ((flags & AR_COMMIT_FLUSH) != 0) {
    if (const int result = archive_merge_wait_all(ar)) return result;
  }
  // Once it is flushed, no merge may freeze its newest entries: a superblock cannot hold those.
  lsm_automerge_suspend(*ar->maps->unused);
  const int result = write_header_between_merges(ar, flags);
  lsm_automerge_resume(*ar->maps->unused);
  return result;
}

}  // namespace

bool ar_is_merging(const archive* ar) {
  const auto maps = ar->maps->all();
  return std::any_of(maps.begin(), maps.end(), [](lsm* map) { return lsm_is_merging(*map); });
}

int archive_merge_wait_all(archive* ar) {
  for (lsm* map : other_maps(ar)) {
    if (const int result = lsm_merge_wait_all(*map)) return result;
  }
  return lsm_merge_wait_all(*ar->maps->unused);
}

int commit_locked(archive* ar, uint32_t flags) {
  const ar_timed_scope timed(ar->statistics->commits);
  if (ar->settings->flush_on_commit) flags |= AR_COMMIT_FLUSH;
  ar_autocommit_suspend(ar);
  const int result = commit_body(ar, flags);
  ar_autocommit_resume(ar);
  return ar->transactions->record(result);
}

int commit(archive* ar, const char* type, uint32_t flags) {
  if (ar_is_readonly(ar)) {
    KIV_ASSERT(!ar->transactions->dirty());
    return 0;
  }
  // The header will claim the new version, also if only a setting has changed.
  if (ar->pending_upgrade != nullptr && commit_is_required(ar, flags)) {
    if (const int result = ar->pending_upgrade(ar)) return result;
  }
  if (failure_is_injected(ar)) return AR_ERR_SIMULATED_FAULT;

  kiv_log(KIV_LOG_DEBUG, "ar#%u: commit: type=%s: started", ar->io->id, type);
  const ar_commit_locks locks(ar);
  int result = archive_get_write_error(ar);
  if (commit_is_required(ar, flags)) {
    result = require_stored_key(ar);
    if (result == 0) result = commit_locked(ar, flags);
  } else if (result == 0) {
    result = ar->transactions->record(vol_check_names(ar->io.get(), &ar->io->error));
  }
  kiv_log(KIV_LOG_DEBUG, "ar#%u: commit: type=%s: finished", ar->io->id, type);
  return result;
}

int archive_commit(archive* ar) {
  if (!ar->in_use) ar_report_not_open();
  return ar_commit_with_holes(ar, "user", 0);
}
