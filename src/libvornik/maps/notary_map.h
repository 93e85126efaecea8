// The notary map files the hashes of items as the leaves of hash trees. One tree is open and takes
// new items; once it is completed, its items have proofs (notary_proofs.h). An item's id is that of
// its slot: a node's id plus the slot's number. Nodes live while items refer to them.
//
// Calls and results are as for any tree. A hash of another size than the map's is a fatal report.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "libvornik/maps/notary_node.h"
#include "libvornik/notary_proof.h"
#include "libvornik/trees/lsm.h"

// A node on the way from the newest leaf to the root of the open tree.
struct lsm_notary_draft {
  uint64_t id = 0;
  lsm_notary_node node;
  bool must_write = false;
  bool must_rehash = false;  // Its slots have changed.
};

// All fields are the map's own.
struct lsm_notary_map : lsm {
  using lsm::lsm;

  uint64_t width() const { return uint64_t{2} << degree; }
  uint64_t slot_of(uint64_t item_id) const { return item_id & (width() - 1); }
  uint64_t node_of(uint64_t item_id) const { return item_id - slot_of(item_id); }

  uint8_t degree = 2;
  uint64_t first_id = 8;    // Of the open tree; the ids below belong to completed ones.
  uint64_t last_id = 0;     // Of its newest item; 0 without one.
  notary_hash root_hash{};  // Its hash at the last flush.
  std::vector<lsm_notary_draft> drafts;       // From its newest leaf up; none without an item.
  std::map<uint64_t, lsm_notary_root> roots;  // Of completed trees, by first id, once asked for.
  std::function<void(int)> on_write_error;
  kiv_co_mutex mutex;  // Held by whoever changes nodes.
};

// `params` brings name, id and hooks. `on_write_error` is told when a node could not be written.
std::unique_ptr<lsm_notary_map> lsm_notary_map_create(ar_io* io, lsm_params params,
                                                      std::function<void(int)> on_write_error = {});
inline void lsm_notary_map_fini(lsm_notary_map* map) { lsm_fini(*map); }
inline void lsm_notary_map_free(std::unique_ptr<lsm_notary_map>& map) { map.reset(); }

inline uint16_t lsm_notary_map_hash_size(const lsm_notary_map*) { return NOTARY_HASH_SIZE; }
inline uint8_t lsm_notary_map_hash_alg(const lsm_notary_map*) { return AR_NOTARY_HASH_SHA256; }

// What the archive's header keeps beside the superblock.
struct lsm_notary_state {
  uint8_t degree = 0;
  uint8_t hash_alg = 0;
  uint8_t completed = 0;  // Bit 0: no tree is open.
  uint64_t id = 0;        // The open tree's newest item, or the id before the next tree's first.

  bool operator==(const lsm_notary_state&) const = default;
};

// After `lsm_notary_tree_flush`, with no change since. It never waits.
lsm_notary_state lsm_notary_map_state_save(const lsm_notary_map* map);
// After `lsm_sb_read`.
int lsm_notary_map_state_load(lsm_notary_map* map, const lsm_notary_state& state);

// Files a hash in the open tree, with one reference.
int lsm_notary_item_add(lsm_notary_map* map, std::span<const uint8_t> hash, uint64_t* item_id);
// AR_ERR_INTERNAL if the item's node is not there.
int lsm_notary_item_add_ref(lsm_notary_map* map, uint64_t item_id);
// AR_ERR_INTERNAL if the item's node is not there.
int lsm_notary_item_query(lsm_notary_map* map, uint64_t item_id, std::span<uint8_t> hash);
// Drops a reference. An open tree that loses its last is gone, and its ids are given again.
int lsm_notary_item_del(lsm_notary_map* map, uint64_t item_id);

inline bool lsm_notary_tree_empty(const lsm_notary_map* map) { return map->last_id == 0; }
// Enters the open tree's changed nodes into the map; `lsm_flush` comes after it.
int lsm_notary_tree_flush(lsm_notary_map* map);
// Both flush, and are AR_ERR_NOT_FOUND if the open tree is empty. Transaction data that makes the
// root longer than a tree's longest value is AR_ERR_INVALID_PARAMS.
int lsm_notary_tree_root(lsm_notary_map* map, std::span<uint8_t> hash);
int lsm_notary_tree_complete(lsm_notary_map* map, uint8_t status,
                             std::span<const uint8_t> transaction);

// For notary_proofs.cc: the stored nodes. Reading gives 1, 0 if it is not there, or an error.
int lsm_notary_node_parse(const lsm_notary_map* map, lsm_kv value, lsm_notary_node& node);
int lsm_notary_node_read(lsm_notary_map* map, uint64_t id, lsm_notary_node& node);
int lsm_notary_node_add(lsm_notary_map* map, uint64_t id, const lsm_notary_node& node);
// Logs that a walk towards the root does not end, and gives AR_ERR_CORRUPTED.
int lsm_notary_too_deep(const lsm_notary_map* map);
