// What the completed trees of a notary map are for: proofs and statuses, also in a copy.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "libvornik/maps/notary_map.h"
#include "libvornik/notary_proof.h"

// Both are AR_ERR_NOT_FOUND for an item of the open tree, AR_ERR_INVALID_PARAMS for id 0, and
// AR_ERR_INTERNAL where a node is missing. The caller frees the proof.
int lsm_notary_item_proof_query(lsm_notary_map* map, uint64_t item_id, lsm_notary_proof** proof);
int lsm_notary_item_status_query(lsm_notary_map* map, uint64_t item_id, uint8_t* status);

// A copy of items from one map to another. Their ids change; their proofs do not.
struct lsm_notary_export {
  lsm_notary_map* destination = nullptr;
  lsm_notary_map* source = nullptr;
  std::map<uint64_t, uint64_t> first_ids;  // Of each tree: the source's, and the destination's.
};

enum class lsm_notary_side { source, destination };

// AR_ERR_INVALID_PARAMS if the maps differ in shape or the destination has an open tree.
int lsm_notary_export_start(lsm_notary_map* destination, lsm_notary_map* source,
                            lsm_notary_export* context);
// Gives the copy one reference. The first item of a tree reserves ids for all of that tree, which
// is AR_ERR_INVALID_PARAMS while the destination has an open tree. After a failure, `failed` says
// whose it was.
int lsm_notary_copy_item(lsm_notary_export* context, uint64_t item_id, uint64_t* copy_id,
                         lsm_notary_side* failed);
inline void lsm_notary_export_finish(lsm_notary_export* context) { *context = {}; }

// Prints the map's nodes to standard output as JSON, which is whole even if a failure ends it.
int lsm_notary_dump(lsm_notary_map* map);
