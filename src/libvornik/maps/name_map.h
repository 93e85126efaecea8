// The name map is an archive's directory: one entry for each name in each slice that wrote it,
// ordered by name and then the newest slice first. Calls and results are as for any tree.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "libvornik/item_info.h"
#include "libvornik/maps/path_order.h"
#include "libvornik/trees/iterator.h"

// `params` brings name, id and hooks. Without `plain_order` the names are in path order.
std::unique_ptr<lsm> lsm_name_map_create(ar_io* io, const lsm_params& params, bool plain_order);
// For a map that holds nothing yet.
void lsm_name_map_set_order(lsm* map, bool plain_order);
int ar_item_name_path_cmp_fn(lsm_kv a, lsm_kv b);
int ar_item_name_memcmp_fn(lsm_kv a, lsm_kv b);

// A key whose name is borrowed.
struct ar_item_key {
  ar_name name;
  uint32_t slice_id = 0;
  uint8_t type = 0;
  bool deleted = false;  // The slice hides the name. This is a live entry of the tree.
  bool completed = false;
  bool linked = false;
};

std::string lsm_alloc_item_name_key_ex(const ar_item_key& key);
// A key to search for.
inline std::string lsm_alloc_item_name_key(uint32_t slice_id, ar_name name) {
  return lsm_alloc_item_name_key_ex({.name = name, .slice_id = slice_id});
}
// Stream 0 is among the streams.
std::string lsm_alloc_item_meta_val(const ar_streams_info& streams, const ar_user_value& user_value,
                                    uint64_t notary_id);

// For what an iterator gives, which the tree has checked. Into an `ar_item_info`, key and value
// each fill their half.
ar_item_key lsm_key2item_info_nocopy(lsm_kv key);
void lsm_key2item_info(lsm_kv key, ar_item_info* info);
void lsm_val2item_info(lsm_kv value, ar_item_info* info);

// Under path order, these refuse a name that ends in a lone backslash: AR_ERR_INVALID_PARAMS.

// Adds the entry of a name in a slice, or replaces it.
int lsm_item_name_add_ex(lsm* map, const ar_item_key& key, const ar_streams_info& streams,
                         const ar_user_value& user_value, uint64_t notary_id);
// Adds the entry that hides the name from that slice on.
int lsm_item_name_add_deleted(lsm* map, ar_name name, uint32_t slice_id);
// Takes the entry out of the map, so that an older one shows again.
int lsm_item_name_del(lsm* map, ar_name name, uint32_t slice_id);
// Puts the iterator on the name's newest entry within the slices; the older ones follow.
int lsm_name_map_lookup(lsm_iter* iter, ar_name name, uint32_t lower_slice_id,
                        uint32_t upper_slice_id);

// For the streams of an item.

inline ar_stream_info* get_stream_info(ar_streams_info* streams, uint8_t id) {
  const auto found = streams->find(id);
  return found != streams->end() ? &found->second : nullptr;
}
inline ar_stream_info* create_stream(ar_streams_info* streams, uint8_t id, uint64_t data_id,
                                     uint64_t size, bool modified) {
  return &((*streams)[id] = {.id = id, .modified = modified, .data_id = data_id, .size = size});
}
inline void streams_reset_modified(ar_streams_info* streams) {
  for (auto& [id, stream] : *streams) stream.modified = false;
}
