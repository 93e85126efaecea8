// The functions of slice.h and slices.h that only ask.
#include <algorithm>

#include "libvornik/archive/slices/slice_map.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/state/maps.h"

namespace {

// The slice map lags behind the open slice.
int bring_up_to_date(archive* ar, int found, ar_slice* slice) {
  const ar_slice& current = ar->slices->current();
  if (found > 0 && slice->id == current.id) *slice = current;
  return found;
}

int to_code(int found) { return found == 0 ? AR_ERR_NOT_FOUND : std::min(found, 0); }

// 1 and the first slice from `slice_id` on that is not removed.
int next_live(archive* ar, uint64_t slice_id, ar_slice* slice) {
  for (; slice_id <= UINT32_MAX; slice_id = uint64_t{slice->id} + 1) {
    const int found = ar_slice_query_next_or_eq(ar, slice_id, slice);
    if (found <= 0 || !slice->deleted) return found;
  }
  return 0;
}

// Goes back from `slice_id` to the first record that is `wanted`, and gives only that one out.
template <class Wanted>
int find_newest(archive* ar, uint32_t slice_id, ar_slice* slice, Wanted wanted) {
  ar_slice record;
  for (; slice_id != 0; slice_id = record.id - 1) {
    if (const int result = archive_slice_query_prev_or_eq(ar, slice_id, &record); result < 0) {
      return result;
    }
    if (!record.deleted && wanted(record)) {
      *slice = record;
      return 0;
    }
  }
  return AR_ERR_NOT_FOUND;
}

}  // namespace

uint32_t archive_get_slice_cnt(const archive* ar) { return ar->slices.at_any_time()->count(); }

bool archive_slice_unfinished(archive* ar) { return ar->slices->current().id != 0; }

bool slice_is_complete(archive* ar, const ar_slice* slice) {
  return !slice->unfinished && slice->id != ar->slices->current().id;
}

uint32_t ar_slice_last_id(archive* ar) {
  return archive_slice_unfinished(ar) ? ar->slices->current().id : ar->slices->last().id;
}

int ar_slice_query_next_or_eq(archive* ar, uint32_t slice_id, ar_slice* slice) {
  return bring_up_to_date(ar, ar_slice_map_at_or_above(ar->maps->slices, slice_id, slice), slice);
}

int archive_slice_query_prev_or_eq(archive* ar, uint32_t slice_id, ar_slice* slice) {
  // Every query of an item comes here, and nearly always for one of these two.
  const ar_slice& current = ar->slices->current();
  const ar_slice& last = ar->slices->last();
  if (current.id != 0 && slice_id >= current.id) {
    *slice = current;
    return 0;
  }
  if (last.id != 0 && slice_id == last.id) {
    *slice = last;
    return 0;
  }
  return to_code(
      bring_up_to_date(ar, ar_slice_map_at_or_below(ar->maps->slices, slice_id, slice), slice));
}

int ar_slice_query(archive* ar, uint32_t slice_id, ar_slice* slice) {
  ar_slice record;
  const int result = archive_slice_query_prev_or_eq(ar, slice_id, &record);
  if (result < 0) return result == AR_ERR_NOT_FOUND ? 0 : result;
  if (record.id != slice_id) return 0;
  *slice = record;
  return 1;
}

int archive_slice_query(archive* ar, uint32_t slice_id, ar_slice* slice) {
  ar_slice record;
  const int found = ar_slice_query(ar, slice_id, &record);
  if (found <= 0 || record.deleted) return found < 0 ? found : AR_ERR_NOT_FOUND;
  *slice = record;
  return 0;
}

int archive_slice_query_by_uuid(archive* ar, const ar_uuid* uuid, ar_slice* slice) {
  return find_newest(ar, UINT32_MAX, slice,
                     [&](const ar_slice& record) { return record.uuid == *uuid; });
}

int ar_slice_last(archive* ar, ar_slice* slice, bool also_open, bool full_only) {
  return find_newest(
      ar, also_open ? ar_slice_last_id(ar) : ar->slices->last().id, slice,
      [&](const ar_slice& record) { return !full_only || record.type == AR_SLICE_FULL; });
}

int ar_slice_list_start(archive* ar, ar_slice_list* list) {
  list->ar = ar;
  return next_live(ar, list->start_slice_id, &list->slice);
}

int ar_slice_list_next(ar_slice_list* list) {
  return next_live(list->ar, uint64_t{list->slice.id} + 1, &list->slice);
}

// A list holds nothing between its steps.
void ar_slice_list_release(ar_slice_list*) {}
