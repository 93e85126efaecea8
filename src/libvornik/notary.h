// Notarising items: the caller's hash of each becomes a leaf of a Merkle tree, whose root it can
// have witnessed elsewhere. item.h says where these functions run.
//
// A hash of another size than `archive_notary_hash_size` is AR_ERR_INVALID_PARAMS. An item that is
// not notarised is AR_ERR_NOT_FOUND.
#pragma once

#include <cstdint>
#include <span>

#include "libvornik/item.h"
#include "libvornik/notary_proof.h"
#include "platform/export.h"

TRELVIK_EXPORT uint16_t archive_notary_hash_size(archive* ar);
TRELVIK_EXPORT uint8_t archive_notary_hash_alg(archive* ar);

// Enters an item of the current slice into the open tree. For one that is notarised already, the
// same hash is 0 and another one AR_ERR_INVALID_PARAMS. Opening the item or a stream of it for
// writing takes it out again.
TRELVIK_EXPORT int archive_notary_item_add(ar_item* item, std::span<const uint8_t> hash);
TRELVIK_EXPORT int archive_notary_item_query(archive* ar, const ar_item_info* info,
                                             std::span<uint8_t> hash);

// Both are AR_ERR_NOT_FOUND while the open tree is empty. Completing stores the status and the
// witness's transaction data with the root; the next item begins a new tree.
TRELVIK_EXPORT int archive_notary_tree_root(archive* ar, std::span<uint8_t> hash);
TRELVIK_EXPORT int archive_notary_tree_complete(archive* ar, uint8_t status,
                                                std::span<const uint8_t> transaction);

// Both are AR_ERR_NOT_FOUND until the item's tree is complete. The caller frees the proof.
TRELVIK_EXPORT int archive_notary_item_status_query(archive* ar, const ar_item_info* info,
                                                    uint8_t* status);
TRELVIK_EXPORT int archive_notary_proof_query(archive* ar, const ar_item_info* info,
                                              lsm_notary_proof** proof);
TRELVIK_EXPORT lsm_notary_proof* archive_notary_proof_alloc(archive* ar, uint8_t capacity);
// Accepts null.
TRELVIK_EXPORT void archive_notary_proof_free(lsm_notary_proof* proof);
