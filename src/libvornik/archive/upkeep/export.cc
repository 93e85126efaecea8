// The frame of an export: which slice the target gets, and that it is never left finished in part.
#include <functional>
#include <mutex>

#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/session/commit.h"
#include "libvornik/archive/session/slice_changes.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/state/admission.h"
#include "libvornik/archive/upkeep/copy_diff.h"
#include "libvornik/archive/upkeep/name_walk.h"
#include "libvornik/archive/upkeep/removal.h"
#include "libvornik/upkeep.h"

namespace {

int refuse(archive* target, const char* reason, int code = AR_ERR_INVALID_PARAMS) {
  ar_item_log(KIV_LOG_ERROR, target, "can't export slice: %s", reason);
  return code;
}

// Afterwards the target has no slice of this uuid, and none open.
int make_way(archive* target, const ar_uuid& uuid) {
  ar_slice known;
  const int result = archive_slice_query_by_uuid(target, &uuid, &known);
  if (result == AR_ERR_NOT_FOUND) {
    return archive_slice_unfinished(target) ? refuse(target, "a slice is being written") : 0;
  }
  if (result < 0) return result;
  if (slice_is_complete(target, &known)) return refuse(target, "it is there", AR_ERR_EXISTS);
  return ar_slice_rm_locked(target, known.id, nullptr);
}

// The source's slice that the target's last one is a copy of, if `slice` can build on it; else 0.
int find_previous(archive* target, archive* source, const ar_slice& slice, uint32_t* previous_id) {
  if (target->slices->last().id == 0) return 0;
  ar_slice previous;
  const int result = archive_slice_query_by_uuid(source, &target->slices->last().uuid, &previous);
  if (result == 0 && previous.base_id == slice.base_id && previous.id < slice.id) {
    *previous_id = previous.id;
  }
  return result == AR_ERR_NOT_FOUND ? 0 : result;
}

int copy_slice(archive* target, archive* source, const ar_slice& slice, ar_progress* progress) {
  uint32_t previous_id = 0;
  int result = find_previous(target, source, slice, &previous_id);
  if (result < 0) return result;
  result = ar_slice_create_locked(target, previous_id != 0 ? AR_SLICE_INCREMENTAL : AR_SLICE_FULL,
                                  slice.user_type, slice.features, &slice.uuid, &slice.ctime);
  if (result < 0) return result;

  result = ar_copy_diff(target, source, previous_id, slice.id, progress);
  if (result == 0) result = ar_slice_finish_locked(target, &slice.ftime);
  if (result == 0) return commit(target, "export", 0);
  // If this fails too, the slice stays open, and the next export removes it.
  if (archive_get_write_error(target) == 0) {
    ar_slice_rm_locked(target, target->slices->current().id, nullptr);
  }
  return result;
}

}  // namespace

int archive_slice_export(archive* target, archive* source, const ar_export_request* request) {
  if (target == source) return refuse(target, "the target is the source");
  const auto [lower, higher] = std::minmax(target, source, std::less<>());
  const std::lock_guard first(lower->slices->mutex);
  const std::lock_guard second(higher->slices->mutex);

  ar_slice slice;
  int result = archive_check_write_allowed(target);
  if (result == 0) result = ar_require_map_key(target);
  if (result == 0) result = ar_require_map_key(source);
  if (result == 0) result = archive_slice_query(source, request->slice_id, &slice);
  if (result < 0) return result;
  if (!slice_is_complete(source, &slice)) return refuse(target, "it is not finished");

  result = make_way(target, slice.uuid);
  if (result == 0) result = copy_slice(target, source, slice, request->progress);
  if (result < 0) return result;
  ar_item_log(KIV_LOG_INFO, target, "slice %u is exported from slice %u of ar#%u",
              target->slices->last().id, slice.id, archive_get_file_id(source));
  ar_progress_complete(request->progress);
  return 0;
}
