// The proof that an item's hash is part of a completed notary tree. To check it, start with
// `leaf_hash`; for each entry in turn take the SHA-256 of the two hashes, the smaller one first.
// The last result must be `root_hash`. Nothing here needs the event loop.
#pragma once

#include <cstdint>
#include <vector>

inline constexpr uint8_t AR_NOTARY_HASH_SHA256 = 2;

struct lsm_notary_proof {
  std::vector<uint8_t> leaf_hash;
  std::vector<uint8_t> root_hash;
  std::vector<std::vector<uint8_t>> entries;  // The siblings' hashes, from the leaf upwards.
  uint8_t hash_alg = 0;
  uint16_t hash_size = 0;
  // What the tree was completed with.
  uint8_t status = 0;
  std::vector<uint8_t> transaction;

  bool operator==(const lsm_notary_proof&) const = default;
};

// A proof of `entry_count` entries whose hashes are all zero, for the caller to fill.
inline lsm_notary_proof* lsm_notary_proof_alloc(uint8_t entry_count, uint16_t hash_size) {
  const std::vector<uint8_t> zero(hash_size);
  return new lsm_notary_proof{.leaf_hash = zero,
                              .root_hash = zero,
                              .entries = std::vector<std::vector<uint8_t>>(entry_count, zero),
                              .hash_size = hash_size,
                              .transaction = {}};
}

// Accepts null.
inline void lsm_notary_proof_free(lsm_notary_proof* proof) { delete proof; }
