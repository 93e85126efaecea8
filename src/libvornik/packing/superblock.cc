#include "libvornik/packing/superblock.h"

#include <lz4.h>

#include <algorithm>
#include <cinttypes>
#include <cstdio>

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/pages/format.h"

namespace {

constexpr uint32_t kMagic = 0x4C2D5342;  // "L-SB"

size_t ctree_at(int index) { return 24 + 32 * index; }

lsm_ctree read_ctree(const uint8_t* bytes) {
  return {.root = load_be64(bytes),
          .size = load_be64(bytes + 8),
          .count = load_be64(bytes + 24),
          .seq = load_be32(bytes + 16)};
}

void write_ctree(const lsm_ctree& ctree, uint8_t* bytes) {
  store_be64(bytes, ctree.root);
  store_be64(bytes + 8, ctree.size);
  store_be32(bytes + 16, ctree.seq);
  store_be64(bytes + 24, ctree.count);
}

// Merges take a level of size 0 for empty, and would move another tree over it.
bool is_sound(const lsm_ctree& ctree) {
  if (ctree.root == LSM_NO_ROOT) return ctree.size == 0 && ctree.count == 0;
  return lsm_is_node_offset(ctree.root) && ctree.size != 0 && ctree.size % AR_PAGE_SIZE == 0 &&
         ctree.count != 0;
}

bool is_sound(const lsm_payload_info& c0, size_t packed_len) {
  if ((c0.encoding & ~LSM_ENCODING_ENCRYPTED) > LSM_ENCODING_LZ4) return false;
  if (c0.count == 0) return packed_len == 0 && c0.plain_len == 0;
  return packed_len != 0 && c0.plain_len <= LSM_SB_MAX_C0_BYTES;
}

// The fields in front of the levels, as they are.
lsm_superblock read_front(const uint8_t* bytes) {
  return {.version = bytes[4],
          .nr_ctree = bytes[5] + LSM_FIRST_DISK_LEVEL,
          .nr_max_ctree = bytes[6] + LSM_FIRST_DISK_LEVEL,
          .seq = load_be32(bytes + 8),
          .max_ext_len = load_be32(bytes + 12),
          .key_len = load_be32(bytes + 16),
          .val_len = load_be32(bytes + 20)};
}

}  // namespace

lsm_packed_c0 lsm_pack_c0(const lsm_mem_tree& c0, bool fixed_lengths) {
  lsm_packed_c0 packed;
  if (c0.count == 0) return packed;
  packed.bytes.resize(LZ4_compressBound(static_cast<int>(c0.bytes)) + 8);
  lsm_packer packer(c0, fixed_lengths, false, c0.bytes, 0);
  packer.begin(packed.bytes);
  packed.info.count = static_cast<uint16_t>(packer.pack_2_seg_buf(LSM_MAX_PACKED_ENTRIES, 0));
  KIV_ASSERT(packed.info.count == c0.count);
  packed.info.plain_len = packer.plain_len();
  packed.bytes.resize(packer.packed_len());
  return packed;
}

std::vector<uint8_t> lsm_sb_to_bytes(const lsm_superblock& superblock) {
  const lsm_packed_c0& c0 = superblock.c0;
  std::vector<uint8_t> bytes(LSM_SB_FIXED_SIZE + c0.bytes.size());
  store_be32(&bytes[0], kMagic);
  bytes[4] = superblock.version;
  bytes[5] = static_cast<uint8_t>(superblock.nr_ctree - LSM_FIRST_DISK_LEVEL);
  bytes[6] = static_cast<uint8_t>(superblock.nr_max_ctree - LSM_FIRST_DISK_LEVEL);
  store_be32(&bytes[8], superblock.seq);
  store_be32(&bytes[12], superblock.max_ext_len);
  store_be32(&bytes[16], superblock.key_len);
  store_be32(&bytes[20], superblock.val_len);
  for (int i = 0; i < bytes[5]; ++i) write_ctree(superblock.ctrees[i], &bytes[ctree_at(i)]);
  bytes[344] = c0.info.encoding;
  store_be16(&bytes[346], c0.info.count);
  store_be32(&bytes[348], static_cast<uint32_t>(c0.bytes.size()));
  store_be32(&bytes[352], c0.info.plain_len);
  std::copy(c0.bytes.begin(), c0.bytes.end(), bytes.begin() + LSM_SB_FIXED_SIZE);
  return bytes;
}

std::string lsm_sb_from_bytes(std::span<const uint8_t> bytes, lsm_superblock& superblock) {
  if (bytes.size() < LSM_SB_FIXED_SIZE) return kiv_format("sb size (%zu) is invalid", bytes.size());
  if (load_be32(&bytes[0]) != kMagic) return "sb corrupted";
  superblock = read_front(bytes.data());
  if (superblock.version > LSM_SB_VERSION) {
    return kiv_format("sb version is newer (%d) then supported (%d)", superblock.version,
                      LSM_SB_VERSION);
  }
  if (superblock.nr_ctree > superblock.nr_max_ctree || superblock.nr_max_ctree > LSM_MAX_LEVELS ||
      superblock.nr_max_ctree == LSM_FIRST_DISK_LEVEL) {
    return "sb - wrong nr_ctree";
  }
  for (int i = 0; i < bytes[5]; ++i) {
    superblock.ctrees[i] = read_ctree(&bytes[ctree_at(i)]);
    if (!is_sound(superblock.ctrees[i])) {
      return kiv_format("sb - wrong ctree %d", i + LSM_FIRST_DISK_LEVEL);
    }
  }

  const std::span<const uint8_t> packed = bytes.subspan(LSM_SB_FIXED_SIZE);
  superblock.c0.info = {bytes[344], load_be16(&bytes[346]), load_be32(&bytes[352])};
  if (load_be32(&bytes[348]) != packed.size() || !is_sound(superblock.c0.info, packed.size())) {
    return "sb - wrong c0";
  }
  superblock.c0.bytes.assign(packed.begin(), packed.end());
  return {};
}

void lsm_dump_sb(std::span<const uint8_t> bytes, const char* name) {
  std::printf("\"%s\": {\"sb_size\": %zu", name, bytes.size());
  if (bytes.size() >= LSM_SB_FIXED_SIZE) {
    const lsm_superblock front = read_front(bytes.data());
    // Any other bytes might not be JSON.
    const uint32_t magic = load_be32(bytes.data());
    std::printf(
        ", \"magic\": \"%s\", \"ver\": %u, \"seq\": %u, \"nr_ctree\": %u, \"nr_max_ctree\": %u, "
        "\"max_ext_len\": %u, \"c0_count\": %u, \"ctree\": [",
        magic == kMagic ? "L-SB" : kiv_format("%08x", magic).c_str(), front.version, front.seq,
        bytes[5], bytes[6], front.max_ext_len, load_be16(&bytes[346]));
    for (int i = 0; i < bytes[5] && i < LSM_DISK_LEVELS; ++i) {
      const lsm_ctree ctree = read_ctree(&bytes[ctree_at(i)]);
      std::printf("%s{\"offset\": %" PRIu64 ", \"tree_nr\": %" PRIu64 ", \"tree_sz\": %" PRIu64 "}",
                  i == 0 ? "" : ",", ctree.root, ctree.count, ctree.size);
    }
    std::printf("]");
  }
  std::printf("}");
}
