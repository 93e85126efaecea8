// The segment map says where each data segment lies and how many extents refer to it. It is ordered
// by the low half of the id, the locality, and then by the high half. No segment has id 0.
// Calls and results are as for any tree.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "libvornik/trees/lsm.h"

inline constexpr uint32_t SEGMENT_MAX_REFS = 0x3FFFFFFF;

struct segment_info {
  uint64_t first_page = 0;         // Below 2^56.
  uint32_t refs = 0;               // Up to SEGMENT_MAX_REFS.
  uint32_t pages = 0;              // Up to 255.
  std::array<uint8_t, 20> hash{};  // All zero unless the deduplication map has the segment.
  uint8_t cache_level = 0;         // Up to 3.

  bool has_hash() const { return hash != decltype(hash){}; }
  bool operator==(const segment_info&) const = default;
};

using segment_value = std::array<uint8_t, 32>;
// A field that is out of range is a fatal report.
segment_value segment_info2ondisk(const segment_info& info);
segment_info lsm_val2segment_info(lsm_kv value);
uint64_t lsm_key2segment_id(lsm_kv key);
int lsm_segment_cmp_fn(lsm_kv a, lsm_kv b);

// `params` brings name, id and hooks.
std::unique_ptr<lsm> lsm_segment_map_create(ar_io* io, lsm_params params);

// Adds the entry, or replaces it.
int lsm_segment_add(lsm* map, uint64_t segment_id, const segment_info& info);
int lsm_segment_del(lsm* map, uint64_t segment_id);
// 1 if it is there, else 0; or an error.
int lsm_segment_find(lsm* map, uint64_t segment_id, segment_info* info);
// Moves the id on to the next segment of the same locality: 1, or 0 if there is none.
int lsm_segment_find_next(lsm* map, uint64_t* segment_id);
