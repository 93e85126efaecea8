// The bytes of tree nodes: a header, and packed entries behind it.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "libvornik/packing/entries.h"

inline constexpr uint8_t LSM_NODE_VERSION = 1;
inline constexpr uint32_t LSM_NODE_HEADER_SIZE = 52;
// The most bytes of a stored node with its header, and of its entries when they are unpacked.
inline constexpr uint32_t LSM_NODE_MAX_SIZE = 256 << 10;

inline constexpr uint32_t LSM_LEAF_MAGIC = 0x4C454146;  // "LEAF"
inline constexpr uint32_t LSM_DIR_MAGIC = 0x4C444952;   // "LDIR"

struct lsm_seg_hdr {
  uint32_t magic = LSM_LEAF_MAGIC;
  uint8_t version = LSM_NODE_VERSION;
  lsm_payload_info payload;
  uint32_t stored_len = 0;
  uint32_t seq = 0;
  uint8_t id = 0;
};

// The header of a node without entries.
inline lsm_seg_hdr lsm_init_seg_hdr(uint32_t seq, bool directory, uint8_t id) {
  return {.magic = directory ? LSM_DIR_MAGIC : LSM_LEAF_MAGIC, .payload = {}, .seq = seq, .id = id};
}

// `bytes` are LSM_NODE_HEADER_SIZE, and nothing is checked.
void lsm_seg_hdr_to_bytes(const lsm_seg_hdr& header, uint8_t* bytes);
lsm_seg_hdr lsm_seg_hdr_from_bytes(const uint8_t* bytes);
// Prints `prefix` and a JSON member on standard output.
void lsm_print(const char* prefix, uint64_t offset, const uint8_t* bytes);

// The nodes that a batch of entries makes.
struct lsm_packed_nodes {
  struct node {
    lsm_seg_hdr header;
    size_t start;         // In `bytes`, where the header is stored as well.
    uint32_t last_entry;  // Its number in the batch.
  };

  std::vector<node> nodes;
  std::vector<uint8_t> bytes;
};

// Cuts an array into nodes that begin as `blank`. Each fills one page, less the cipher's
// `overhead`, or as many as its first 32 entries need. Workers may call it.
void lsm_pack_nodes(const lsm_mem_tree& batch, const lsm_seg_hdr& blank, bool fixed_lengths,
                    uint32_t overhead, lsm_packed_nodes& packed);
