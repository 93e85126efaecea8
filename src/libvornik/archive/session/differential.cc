// The start of a differential slice. It lies above the incrementals of its chain like any other, so
// whatever they have changed it has to change back.
#include "libvornik/archive/items/versions.h"
#include "libvornik/archive/session/slice_changes.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/maps/link_map.h"
#include "libvornik/maps/name_map.h"

namespace {

// The copy has data ids of its own, which no later slice has written to.
int copy_with_all_names(archive* ar, ar_item_info version) {
  const uint64_t data_id = version.data_id;
  const uint32_t slice_id = version.slice_id;
  int result = ar_duplicate_item(ar, &version);
  if (result < 0) return result;

  const std::string first_name = version.name;
  lsm_iter links(*ar->maps->links);
  result = lsm_nlink_map_lookup(&links, data_id, slice_id, slice_id);
  for (; result > 0; result = lsm_lookup_next(links)) {
    const ar_name name = lsm_key2link_key(links.key).name;
    if (name == first_name) continue;
    if (result = ar_item_add_name(ar, &version, name); result < 0) break;
  }
  return result;
}

int put_back(archive* ar, const ar_item_key& newest, const ar_slice& slice) {
  ar_item_info version;
  const int shown = ar_item_query_range(ar, newest.name, slice.base_id, slice.base_id, &version);
  if (shown != 0) return shown < 0 ? shown : copy_with_all_names(ar, std::move(version));
  return newest.deleted ? 0 : lsm_item_name_add_deleted(ar->maps->items, newest.name, slice.id);
}

}  // namespace

int ar_slice_start_differential(archive* ar) {
  const ar_slice slice = ar->slices->current();
  lsm_iter names(*ar->maps->items);
  int result = lsm_lookup_ge(names, {});
  while (result > 0) {
    const ar_item_key newest = lsm_key2item_info_nocopy(names.key);
    if (newest.slice_id <= slice.base_id) {
      result = lsm_lookup_next(names);
      continue;
    }
    // A name that has an entry in the new slice has come with an earlier name of its version.
    if (newest.slice_id != slice.id) {
      if (result = put_back(ar, newest, slice); result < 0) break;
    }
    result = lsm_lookup_gt(names, std::string_view(lsm_alloc_item_name_key(0, newest.name)));
  }
  return result;
}
