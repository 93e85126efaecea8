// The unused-space map records which pages are free, and since which commit. Its keys are ranges,
// and ranges that overlap are equal. Within a level none overlap; between levels the newer one
// counts, so it is read with an iterator of its own (unused_iterator.h).
// Calls and results are as for any tree.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "libvornik/trees/lsm.h"

// In pages.
struct umap_ext {
  uint64_t offset = 0;
  uint32_t length = 0;  // Below 2^31.
  uint64_t commit_seq = 0;
  bool deleted = false;      // The range is in use again.
  bool deallocated = false;  // It takes no storage.

  uint64_t end() const { return offset + length; }
  bool operator==(const umap_ext&) const = default;
};

// `deleted` travels beside the bytes, as the flag of an `lsm_kv`.
using umap_key = std::array<uint8_t, 20>;
umap_key umap_ext2ondisk(const umap_ext& ext);
umap_ext lsm_key2umap_ext(lsm_kv key);
int lsm_umap_key_cmp_fn(lsm_kv a, lsm_kv b);

struct lsm_umap : lsm {
  ~lsm_umap() override;

  uint64_t commit_seq = 0;  // What new records are stamped with.
  uint64_t reuse_seq = 0;   // Pages that were freed before this commit may be used again.
};

// `params` brings name, id and hooks, and perhaps a longest record (0: 2^30 - 1 pages). Insertions
// never wait for a merge.
void lsm_umap_init(lsm_umap* map, ar_io* io, lsm_params params);
std::unique_ptr<lsm_umap> lsm_umap_create(ar_io* io, const lsm_params& params);

inline lsm_umap* lsm2umap(lsm* tree) { return static_cast<lsm_umap*>(tree); }
inline uint64_t lsm_umap_commit_seq(const lsm_umap* map) { return map->commit_seq; }
inline uint64_t lsm_umap_reuse_seq(const lsm_umap* map) { return map->reuse_seq; }
inline void lsm_umap_set_commit_seq(lsm_umap* map, uint64_t commit_seq, uint64_t reuse_seq) {
  map->commit_seq = commit_seq;
  map->reuse_seq = reuse_seq;
}

// Records the pages from `start` up to `end` as free.
int lsm_umap_add(lsm_umap* map, uint64_t start, uint64_t end, bool deallocated);
// Records the pages of `range` as in use.
int lsm_umap_del(lsm_umap* map, const umap_ext& range);
// Inserts a record with its own sequence and flags. It joins its like in c0 where they touch.
int lsm_umap_add_entry(lsm_umap* map, const umap_ext& ext);

// The records that a header carries for what its own writing changes.

inline uint32_t get_umap_nodes_ondisk_size(uint32_t count) { return count * 21; }
std::vector<uint8_t> lsm_umap_mem_nodes_save(std::span<const umap_ext> records);
// Inserts them; none if one is damaged.
int lsm_umap_mem_tree_read(lsm_umap* map, std::span<const uint8_t> bytes);
// Prints them to standard output as a JSON array, without a line end.
int lsm_umap_hdr_dump(std::span<const uint8_t> bytes);

// The same records in a tree that is only in memory. Nothing here waits.

void umap_mem_tree_init(lsm_mem_tree* tree, uint32_t max_ext_len);
// As free and as in use, whatever `ext.deleted` says.
void umap_mem_tree_add(lsm_mem_tree* tree, umap_ext ext);
void umap_mem_tree_del(lsm_mem_tree* tree, umap_ext ext);
// The first free run from `offset` on, which lies in the range, cut to that range: 1, else 0.
int umap_mem_tree_lookup_ge(const lsm_mem_tree* tree, uint64_t offset, uint64_t range_start,
                            uint64_t range_end, umap_ext* ext);
