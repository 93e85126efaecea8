// The nodes of the notary's hash trees, and their hashes. docs/encryption-and-notary.md has the
// bytes. Nothing here needs the event loop.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

inline constexpr uint16_t NOTARY_HASH_SIZE = 32;
using notary_hash = std::array<uint8_t, NOTARY_HASH_SIZE>;

// No tree is higher, and no id larger; stored bytes that say so are damaged.
inline constexpr size_t NOTARY_MAX_LEVELS = 64;
inline constexpr uint64_t NOTARY_MAX_ID = INT64_MAX;

struct lsm_notary_root {
  uint64_t first_id = 0;
  uint64_t last_id = 0;
  notary_hash hash{};
  uint8_t status = 0;
  std::vector<uint8_t> transaction;
};

struct lsm_notary_node {
  uint64_t parent = 0;  // The id of the slot that holds this node's hash; 0 in a root.
  uint32_t refs = 0;
  std::vector<notary_hash> slots;
  std::optional<lsm_notary_root> root;
};

// The hash above 1, 2, 4 or more neighbouring slots: that of the two halves' hashes, the smaller
// one first.
notary_hash notary_group_hash(std::span<const notary_hash> slots);

// The stored size of a root with so many slots, without its transaction data.
size_t notary_root_size(size_t width);
std::vector<uint8_t> notary_node_encode(const lsm_notary_node& node);
// Gives what is wrong with the bytes, or nothing.
[[nodiscard]] std::string notary_node_decode(std::span<const uint8_t> bytes, size_t width,
                                             lsm_notary_node& node);
