#include "libvornik/archive/state/maps.h"

#include "libvornik/archive/state/settings.h"
#include "libvornik/maps/data_map.h"
#include "libvornik/maps/dedup_map.h"
#include "libvornik/maps/link_map.h"
#include "libvornik/maps/name_map.h"
#include "libvornik/maps/notary_map.h"
#include "libvornik/maps/segment_map.h"
#include "libvornik/maps/unused_map.h"

ar_maps::~ar_maps() {
  for (lsm* map : all()) delete map;
}

void ar_maps::create(ar_io* io, const lsm_space_hooks& space, bool plain_order, bool with_filters,
                     std::function<void(int)> on_write_error) {
  KIV_ASSERT(!exist());
  const auto params = [&](const char* name, uint8_t id) {
    return lsm_params{.name = name, .id = id, .space = space};
  };
  lsm_params of_slices = params("smap", 's');
  of_slices.key_len = sizeof(uint32_t);
  of_slices.val_len = sizeof(ar_hdr_slices::current);

  items = lsm_name_map_create(io, params("imap", 'N'), plain_order).release();
  slices = lsm_create(io, of_slices).release();
  data = lsm_dmap_create(io, params("dmap", 'D')).release();
  segments = lsm_segment_map_create(io, params("segment_map", 'S')).release();
  dedup = dedup_map_create(io, params("dedup_map", 'd'), with_filters).release();
  links = lsm_nlink_map_create(io, params("nlink_map", 'L')).release();
  unused = lsm_umap_create(io, params("umap", 'U')).release();
  keys = lsm_create(io, params("keymap", 'e')).release();
  notary = lsm_notary_map_create(io, params("notary", 'n'), std::move(on_write_error)).release();
}

std::array<lsm*, 9> ar_maps::all() const {
  return {items, data, segments, dedup, links, slices, unused, keys, notary};
}

void archive_set_plain_sort(archive* ar) {
  if (archive_get_plain_sort(ar)) return;
  if (ar->maps.at_any_time()->exist()) lsm_name_map_set_order(ar->maps->items, true);
  ar->settings->features |= AR_FEATURE_PLAIN_SORT;
  ar_stored_setting_changed(ar);
}
