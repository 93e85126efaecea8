// The deduplication map finds the segments that may hold a given content. It has keys only: the
// first bytes of a segment's hash, and its locality, the low half of its id. Comparing the whole
// hash is left to the caller. Calls and results are as for any tree.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "libvornik/trees/iterator.h"

inline constexpr size_t DEDUP_SHORT_HASH_SIZE = 5;
// At least the short hash; further bytes are ignored.
using dedup_hash = std::span<const uint8_t>;

// Both numbers are big-endian, so byte order is their order.
inline constexpr lsm_cmp_fn dedup_map_key_cmp = lsm_key_cmp;
// A key's short hash as a number, which is what the filters hold.
uint64_t dedup_golomb_val(lsm_kv key);
uint32_t dedup_key_locality(lsm_kv key);
// The sum of these over many keys, wrapping round, tells whether two sets of them are the same.
uint64_t dedup_key_digest(lsm_kv key);
uint64_t dedup_key_digest(dedup_hash hash, uint32_t locality);

// `params` brings name, id and hooks. Old formats of the archive have no room for filters.
std::unique_ptr<lsm> dedup_map_create(ar_io* io, lsm_params params, bool with_filters = true);
inline void dedup_map_fini(std::unique_ptr<lsm>& map) { map.reset(); }

int dedup_map_add(lsm* map, dedup_hash hash, uint32_t locality);
int dedup_map_del(lsm* map, dedup_hash hash, uint32_t locality);
// 1 if the key is there, else 0; or an error. It does not ask the filters.
int dedup_map_query(lsm* map, dedup_hash hash, uint32_t locality);

// The localities of one short hash, ascending.
struct dedup_map_iter {
  dedup_map_iter() = default;  // `dedup_map_iter_init` comes next.
  explicit dedup_map_iter(lsm* map) : iter(*map) {}

  uint32_t locality = 0;
  lsm_iter iter;
};

inline void dedup_map_iter_init(lsm* map, dedup_map_iter* iter) { lsm_iter_init(*map, iter->iter); }
inline void dedup_map_iter_release(dedup_map_iter* iter) { lsm_iter_release(iter->iter); }

// The first and the next: 1, 0 without one, or an error.
int dedup_map_lookup_ge(dedup_map_iter* iter, dedup_hash hash);
int dedup_map_lookup_next(dedup_map_iter* iter);
