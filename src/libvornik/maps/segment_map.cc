#include "libvornik/maps/segment_map.h"

#include <algorithm>
#include <bit>

#include "libkiv_io/bug.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/maps/key_order.h"
#include "libvornik/trees/iterator.h"

namespace {

constexpr int FIRST_PAGE_AT = 1;
constexpr int FIRST_PAGE_SIZE = 7;
constexpr int SEGMENT_REFS_AT = 8;
constexpr int CACHE_LEVEL_SHIFT = 30;
constexpr int SEGMENT_HASH_AT = 12;

using segment_key = std::array<uint8_t, 8>;

segment_key segment_key_of(uint64_t segment_id) {
  KIV_ASSERT(segment_id != 0);
  segment_key key;
  store_be64(key.data(), segment_id);
  return key;
}

bool check_segment_entry(lsm_kv key, lsm_kv /*value*/, uint32_t /*max_ext_len*/) {
  return lsm_key2segment_id(key) != 0;
}

segment_info ondisk2segment_info(const uint8_t* bytes) {
  const uint32_t word = load_be32(bytes + SEGMENT_REFS_AT);
  segment_info info{.first_page = load_be(bytes + FIRST_PAGE_AT, FIRST_PAGE_SIZE),
                    .refs = word & SEGMENT_MAX_REFS,
                    .pages = bytes[0],
                    .cache_level = static_cast<uint8_t>(word >> CACHE_LEVEL_SHIFT)};
  std::copy_n(bytes + SEGMENT_HASH_AT, info.hash.size(), info.hash.begin());
  return info;
}

}  // namespace

segment_value segment_info2ondisk(const segment_info& info) {
  KIV_ASSERT(info.first_page >> (8 * FIRST_PAGE_SIZE) == 0 && info.pages <= UINT8_MAX);
  KIV_ASSERT(info.refs <= SEGMENT_MAX_REFS && info.cache_level <= 3);
  segment_value value;
  value[0] = info.pages;
  store_be(&value[FIRST_PAGE_AT], FIRST_PAGE_SIZE, info.first_page);
  store_be32(&value[SEGMENT_REFS_AT], info.refs | uint32_t{info.cache_level} << CACHE_LEVEL_SHIFT);
  std::copy(info.hash.begin(), info.hash.end(), &value[SEGMENT_HASH_AT]);
  return value;
}

segment_info lsm_val2segment_info(lsm_kv value) {
  KIV_ASSERT(value.len == sizeof(segment_value));
  return ondisk2segment_info(value.data);
}

uint64_t lsm_key2segment_id(lsm_kv key) {
  KIV_ASSERT(key.len == sizeof(segment_key));
  return load_be64(key.data);
}

int lsm_segment_cmp_fn(lsm_kv a, lsm_kv b) {
  if (a.len == 0 || b.len == 0) return compare_numbers(a.len, b.len);
  return compare_numbers(std::rotl(load_be64(a.data), 32), std::rotl(load_be64(b.data), 32));
}

std::unique_ptr<lsm> lsm_segment_map_create(ar_io* io, lsm_params params) {
  params.key_len = sizeof(segment_key);
  params.val_len = sizeof(segment_value);
  params.cmp = lsm_segment_cmp_fn;
  params.check = check_segment_entry;
  return lsm_create(io, params);
}

int lsm_segment_add(lsm* map, uint64_t segment_id, const segment_info& info) {
  return lsm_add(*map, lsm_kv(segment_key_of(segment_id)), lsm_kv(segment_info2ondisk(info)));
}

int lsm_segment_del(lsm* map, uint64_t segment_id) {
  return lsm_del(*map, lsm_kv(segment_key_of(segment_id)));
}

int lsm_segment_find(lsm* map, uint64_t segment_id, segment_info* info) {
  if (segment_id == 0) return 0;
  lsm_iter iter(*map);
  const int found = lsm_lookup_eq(iter, lsm_kv(segment_key_of(segment_id)));
  if (found > 0) *info = lsm_val2segment_info(iter.value);
  return found;
}

int lsm_segment_find_next(lsm* map, uint64_t* segment_id) {
  constexpr uint64_t kStep = uint64_t{1} << 32;
  if (*segment_id >= -kStep) return 0;
  const segment_key first = segment_key_of(*segment_id + kStep);
  const segment_key last = segment_key_of(*segment_id | -kStep);
  const lsm_kv limit(last);
  lsm_iter iter(*map);
  const int found = lsm_lookup_ge(iter, lsm_kv(first), &limit);
  if (found > 0) *segment_id = lsm_key2segment_id(iter.key);
  return found;
}
