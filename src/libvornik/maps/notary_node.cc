#include "libvornik/maps/notary_node.h"

#include <openssl/evp.h>

#include <algorithm>
#include <cstring>

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "libvornik/base/big_endian.h"

namespace {

constexpr size_t REFS_AT = 8;
constexpr size_t SLOTS_AT = 12;

// Within the root record, which follows the slots.
constexpr uint8_t ROOT_VERSION = 1;
constexpr size_t STATUS_AT = 1;
constexpr size_t TRANSACTION_SIZE_AT = 2;
constexpr size_t FIRST_ID_AT = 6;
constexpr size_t LAST_ID_AT = 14;
constexpr size_t HASH_AT = 22;
constexpr size_t TRANSACTION_AT = HASH_AT + NOTARY_HASH_SIZE;

size_t plain_size(size_t width) { return SLOTS_AT + width * NOTARY_HASH_SIZE; }

notary_hash pair_hash(const notary_hash& a, const notary_hash& b) {
  static const EVP_MD* const sha256 = EVP_MD_fetch(nullptr, "SHA256", nullptr);
  const notary_hash pair[] = {std::min(a, b), std::max(a, b)};
  notary_hash hash;
  KIV_ASSERT(EVP_Digest(pair, sizeof pair, hash.data(), nullptr, sha256, nullptr) == 1);
  return hash;
}

void encode_root(const lsm_notary_root& root, uint8_t* to) {
  to[0] = ROOT_VERSION;
  to[STATUS_AT] = root.status;
  store_be32(to + TRANSACTION_SIZE_AT, root.transaction.size());
  store_be64(to + FIRST_ID_AT, root.first_id);
  store_be64(to + LAST_ID_AT, root.last_id);
  std::copy(root.hash.begin(), root.hash.end(), to + HASH_AT);
  std::copy(root.transaction.begin(), root.transaction.end(), to + TRANSACTION_AT);
}

std::string decode_root(std::span<const uint8_t> bytes, size_t width, lsm_notary_root& root) {
  const size_t stated_size = TRANSACTION_AT + load_be32(&bytes[TRANSACTION_SIZE_AT]);
  if (bytes.size() != stated_size) {
    return kiv_format("invalid notary root size %zu: must be %zu", bytes.size(), stated_size);
  }
  root.status = bytes[STATUS_AT];
  root.first_id = load_be64(&bytes[FIRST_ID_AT]);
  root.last_id = load_be64(&bytes[LAST_ID_AT]);
  std::copy_n(&bytes[HASH_AT], NOTARY_HASH_SIZE, root.hash.begin());
  root.transaction.assign(bytes.begin() + TRANSACTION_AT, bytes.end());
  if (root.first_id == 0 || root.first_id % width != 0 || root.last_id < root.first_id ||
      root.last_id > NOTARY_MAX_ID) {
    return "invalid range of ids in a notary root";
  }
  return {};
}

}  // namespace

notary_hash notary_group_hash(std::span<const notary_hash> slots) {
  if (slots.size() == 1) return slots[0];
  const size_t half = slots.size() / 2;
  return pair_hash(notary_group_hash(slots.first(half)), notary_group_hash(slots.last(half)));
}

size_t notary_root_size(size_t width) { return plain_size(width) + TRANSACTION_AT; }

std::vector<uint8_t> notary_node_encode(const lsm_notary_node& node) {
  const size_t width = node.slots.size();
  std::vector<uint8_t> bytes(node.root ? notary_root_size(width) + node.root->transaction.size()
                                       : plain_size(width));
  store_be64(&bytes[0], node.parent);
  store_be32(&bytes[REFS_AT], node.refs);
  std::memcpy(&bytes[SLOTS_AT], node.slots.data(), width * NOTARY_HASH_SIZE);
  if (node.root) encode_root(*node.root, &bytes[plain_size(width)]);
  return bytes;
}

std::string notary_node_decode(std::span<const uint8_t> bytes, size_t width,
                               lsm_notary_node& node) {
  const bool is_root = bytes.size() >= notary_root_size(width);
  if (!is_root && bytes.size() != plain_size(width)) {
    return kiv_format("invalid notary node size %zu: must be %zu or %zu", bytes.size(),
                      plain_size(width), notary_root_size(width));
  }
  node.parent = load_be64(&bytes[0]);
  node.refs = load_be32(&bytes[REFS_AT]);
  node.slots.resize(width);
  std::memcpy(node.slots.data(), &bytes[SLOTS_AT], width * NOTARY_HASH_SIZE);
  node.root.reset();
  if (node.refs == 0) return "a notary node has no references";
  if (!is_root) return {};
  if (node.parent != 0) return "a notary root has a parent";
  return decode_root(bytes.subspan(plain_size(width)), width, node.root.emplace());
}
