// The hard-link map finds the names that refer to a data id. It has keys only, ordered by data id
// and then the newest slice first. Calls and results are as for any tree.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "libvornik/item_info.h"
#include "libvornik/trees/iterator.h"

struct ar_link_key {
  uint64_t data_id = 0;
  uint32_t slice_id = 0;
  ar_name name;  // Borrowed from the stored key.
};

std::string lsm_alloc_link_key(uint64_t data_id, uint32_t slice_id, ar_name name);
ar_link_key lsm_key2link_key(lsm_kv key);
int ar_link_key_cmp_fn(lsm_kv a, lsm_kv b);

// `params` brings name, id and hooks.
std::unique_ptr<lsm> lsm_nlink_map_create(ar_io* io, lsm_params params);

// Names are told apart by their bytes here, whatever the order of the name map.
int link_map_add(lsm* map, uint64_t data_id, uint32_t slice_id, ar_name name);
int link_map_del(lsm* map, uint64_t data_id, uint32_t slice_id, ar_name name);
// Puts the iterator on the data id's first entry within the slices; the others follow. In the upper
// slice it begins with the name `first`, or what comes after that.
int lsm_nlink_map_lookup(lsm_iter* iter, uint64_t data_id, uint32_t lower_slice_id,
                         uint32_t upper_slice_id, ar_name first = {});
