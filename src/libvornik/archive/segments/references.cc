#include "libvornik/archive/segments/references.h"

#include <cinttypes>

#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/space/space.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/named_locks.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/maps/data_map.h"
#include "libvornik/maps/dedup_map.h"
#include "libvornik/maps/segment_map.h"

namespace {

int add_reference(archive* ar, const dmap_ext& extent, const dmap_ext_info& place) {
  const ar_lock lock(ar->locks->segments, place.segment_id);
  segment_info info;
  int result = ar_segment_get_info(ar, place.segment_id, &info);
  if (result < 0) return result;
  if (info.refs == SEGMENT_MAX_REFS) return AR_ERR_OUT_OF_RANGE;
  ++info.refs;
  if (result = lsm_segment_add(ar->maps->segments, place.segment_id, info); result < 0)
    return result;
  const int64_t own_size = place.position == DMAP_WHOLE ? int64_t{info.pages} * AR_PAGE_SIZE : 0;
  ar->slices->grow({.user = extent.length, .compressed = own_size});
  return 0;
}

}  // namespace

int ar_segment_get_info(archive* ar, uint64_t segment_id, segment_info* info) {
  const int found = lsm_segment_find(ar->maps->segments, segment_id, info);
  if (found != 0) return found < 0 ? found : 0;
  kiv_log(KIV_LOG_ERROR, "ar#%u: segment %" PRIu64 " is not in the segment map", ar->io->id,
          segment_id);
  return ar->transactions->write_error() != 0 ? AR_ERR_IO : AR_ERR_INTERNAL;
}

int archive_item_unref_segment(archive* ar, uint64_t segment_id, segment_info* info) {
  KIV_ASSERT(ar_in_transaction(ar));
  const ar_lock lock(ar->locks->segments, segment_id);
  if (const int result = ar_segment_get_info(ar, segment_id, info); result < 0) return result;
  if (info->refs == 0) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: segment %" PRIu64 " has no reference", ar->io->id, segment_id);
    return AR_ERR_CORRUPTED;
  }
  return --info->refs != 0 ? lsm_segment_add(ar->maps->segments, segment_id, *info)
                           : ar_segment_delete(ar, segment_id, *info);
}

int ar_segment_delete(archive* ar, uint64_t segment_id, const segment_info& info) {
  int result = lsm_segment_del(ar->maps->segments, segment_id);
  if (result == 0 && info.has_hash())
    result = dedup_map_del(ar->maps->dedup, info.hash, segment_id);
  return result < 0 ? result : ar_space_free(ar, {info.first_page, info.first_page + info.pages});
}

int ar_reference_segments(archive* ar, uint64_t data_id) {
  lsm_iter extents(*ar->maps->data);
  int result = lsm_dmap_lookup_raw(&extents, data_id, 0);
  for (; result > 0; result = lsm_lookup_next(extents)) {
    const dmap_ext_info place = lsm_val2dmap_ext_info(extents.value);
    if (place.segment_id == 0) continue;
    if (result = add_reference(ar, lsm_key2dmap_ext(extents.key), place); result < 0) break;
  }
  return result;
}
