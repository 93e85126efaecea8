#include "libvornik/maps/dedup_map.h"

#include <algorithm>
#include <array>

#include "libkiv_io/bug.h"
#include "libkiv_io/checksum.h"
#include "libvornik/base/big_endian.h"

namespace {

using dedup_key = std::array<uint8_t, DEDUP_SHORT_HASH_SIZE + 4>;

dedup_key key_of(dedup_hash hash, uint32_t locality) {
  KIV_ASSERT(hash.size() >= DEDUP_SHORT_HASH_SIZE);
  dedup_key key;
  std::copy_n(hash.begin(), DEDUP_SHORT_HASH_SIZE, key.begin());
  store_be32(&key[DEDUP_SHORT_HASH_SIZE], locality);
  return key;
}

int take_locality(dedup_map_iter* iter, int found) {
  if (found > 0) iter->locality = dedup_key_locality(iter->iter.key);
  return found;
}

}  // namespace

uint64_t dedup_golomb_val(lsm_kv key) {
  KIV_ASSERT(key.len == sizeof(dedup_key));
  return load_be64(key.data) >> (64 - 8 * DEDUP_SHORT_HASH_SIZE);
}

uint32_t dedup_key_locality(lsm_kv key) {
  KIV_ASSERT(key.len == sizeof(dedup_key));
  return load_be32(key.data + DEDUP_SHORT_HASH_SIZE);
}

uint64_t dedup_key_digest(lsm_kv key) { return kiv_crc64(0, key.data, key.len); }

uint64_t dedup_key_digest(dedup_hash hash, uint32_t locality) {
  return dedup_key_digest(lsm_kv(key_of(hash, locality)));
}

std::unique_ptr<lsm> dedup_map_create(ar_io* io, lsm_params params, bool with_filters) {
  params.key_len = sizeof(dedup_key);
  params.val_len = 0;
  params.cmp = dedup_map_key_cmp;
  params.filter_value = with_filters ? dedup_golomb_val : nullptr;
  return lsm_create(io, params);
}

int dedup_map_add(lsm* map, dedup_hash hash, uint32_t locality) {
  return lsm_add(*map, lsm_kv(key_of(hash, locality)), {});
}

int dedup_map_del(lsm* map, dedup_hash hash, uint32_t locality) {
  return lsm_del(*map, lsm_kv(key_of(hash, locality)));
}

int dedup_map_query(lsm* map, dedup_hash hash, uint32_t locality) {
  lsm_iter iter(*map);
  return lsm_lookup_eq(iter, lsm_kv(key_of(hash, locality)));
}

int dedup_map_lookup_ge(dedup_map_iter* iter, dedup_hash hash) {
  const dedup_key last = key_of(hash, UINT32_MAX);
  const lsm_kv limit(last);
  iter->iter.selective = true;
  const int found = lsm_lookup_ge(iter->iter, lsm_kv(key_of(hash, 0)), &limit);
  iter->iter.selective = false;
  return take_locality(iter, found);
}

int dedup_map_lookup_next(dedup_map_iter* iter) {
  return take_locality(iter, lsm_lookup_next(iter->iter));
}
