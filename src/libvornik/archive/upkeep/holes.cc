#include "libvornik/archive/upkeep/holes.h"

#include <algorithm>
#include <mutex>

#include "libvornik/archive/session/commit.h"
#include "libvornik/archive/session/giving_back.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/state/admission.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/upkeep.h"

int ar_punch_holes_locked(archive* ar) {
  const bool has_changes = ar->transactions->dirty() || ar_is_merging(ar);
  // On a full storage, a commit needs the room that this makes.
  int released = ar_give_back_unneeded(ar);
  ar->transactions->mark_dirty();  // Also for what the open has given back.
  if (released >= 0 && has_changes) {
    const int result = commit(ar, "before_punch_holes", AR_COMMIT_FLUSH);
    if (result < 0) return result;
    released = ar_give_back_unneeded(ar);
    if (released != 0) ar->transactions->mark_dirty();
  }
  const int committed = commit(ar, "after_punch_holes", AR_COMMIT_FLUSH);
  return committed < 0 ? committed : std::min(released, 0);
}

int archive_punch_holes(archive* ar) {
  const std::lock_guard lock(ar->slices->mutex);
  const int result = archive_check_write_allowed(ar);
  return result < 0 ? result : ar_punch_holes_locked(ar);
}
