#include "libvornik/maps/link_map.h"

#include "libkiv_io/bug.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/maps/key_order.h"
#include "libvornik/maps/path_order.h"

namespace {

constexpr size_t LINK_SLICE_AT = 8;
constexpr size_t LINK_NAME_AT = 12;

bool check_link_entry(lsm_kv key, lsm_kv value, uint32_t /*max_ext_len*/) {
  return key.len >= LINK_NAME_AT && (key.deleted || value.len == 0);
}

ar_name link_name_of(lsm_kv key) {
  return {key.text().data() + LINK_NAME_AT, key.len - LINK_NAME_AT};
}

}  // namespace

std::string lsm_alloc_link_key(uint64_t data_id, uint32_t slice_id, ar_name name) {
  std::string key(LINK_NAME_AT + name.size(), '\0');
  store_be64(&key[0], data_id);
  store_be32(&key[LINK_SLICE_AT], slice_id);
  name.copy(&key[LINK_NAME_AT], name.size());
  return key;
}

ar_link_key lsm_key2link_key(lsm_kv key) {
  KIV_ASSERT(key.len >= LINK_NAME_AT);
  return {load_be64(key.data), load_be32(key.data + LINK_SLICE_AT), link_name_of(key)};
}

int ar_link_key_cmp_fn(lsm_kv a, lsm_kv b) {
  if (a.len == 0) return -1;
  if (b.len == 0) return 1;
  if (const int order = compare_numbers(load_be64(a.data), load_be64(b.data))) return order;
  const int order =
      compare_numbers(load_be32(b.data + LINK_SLICE_AT), load_be32(a.data + LINK_SLICE_AT));
  return order != 0 ? order : ar_paths_cmp_fast(link_name_of(a), link_name_of(b));
}

std::unique_ptr<lsm> lsm_nlink_map_create(ar_io* io, lsm_params params) {
  params.cmp = ar_link_key_cmp_fn;
  params.head_decides = true;
  params.check = check_link_entry;
  return lsm_create(io, params);
}

int link_map_add(lsm* map, uint64_t data_id, uint32_t slice_id, ar_name name) {
  return lsm_add(*map, lsm_kv(lsm_alloc_link_key(data_id, slice_id, name)), {});
}

int link_map_del(lsm* map, uint64_t data_id, uint32_t slice_id, ar_name name) {
  return lsm_del(*map, lsm_kv(lsm_alloc_link_key(data_id, slice_id, name)));
}

int lsm_nlink_map_lookup(lsm_iter* iter, uint64_t data_id, uint32_t lower_slice_id,
                         uint32_t upper_slice_id, ar_name first) {
  // The empty name, which no item has, comes first in its slice; and slice 0 has no entries.
  const std::string end =
      lsm_alloc_link_key(data_id, lower_slice_id == 0 ? 0 : lower_slice_id - 1, {});
  const lsm_kv limit(end);
  return lsm_lookup_ge(*iter, lsm_kv(lsm_alloc_link_key(data_id, upper_slice_id, first)), &limit);
}
