#include "libvornik/packing/node.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>

#include "libkiv_io/bug.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/pages/format.h"

namespace {

// Even of long entries a node takes so many, if it can, so that trees stay flat.
constexpr uint32_t kMinEntries = 32;

uint32_t pack_node(lsm_packer& packer) {
  uint32_t count =
      packer.pack_2_seg_buf(LSM_MAX_PACKED_ENTRIES, AR_PAGE_PAYLOAD_SIZE - LSM_NODE_HEADER_SIZE);
  if (count < kMinEntries) count += packer.pack_2_seg_buf(kMinEntries - count, 0);
  KIV_ASSERT(count >= 2 || packer.done());
  return count;
}

}  // namespace

void lsm_seg_hdr_to_bytes(const lsm_seg_hdr& header, uint8_t* bytes) {
  std::fill_n(bytes, LSM_NODE_HEADER_SIZE, 0);
  store_be32(bytes, header.magic);
  bytes[4] = header.version;
  bytes[5] = header.payload.encoding;
  store_be16(bytes + 6, header.payload.count);
  store_be32(bytes + 8, header.payload.plain_len);
  store_be32(bytes + 12, header.stored_len);
  store_be32(bytes + 16, header.seq);
  bytes[20] = header.id;
}

lsm_seg_hdr lsm_seg_hdr_from_bytes(const uint8_t* bytes) {
  return {.magic = load_be32(bytes),
          .version = bytes[4],
          .payload = {bytes[5], load_be16(bytes + 6), load_be32(bytes + 8)},
          .stored_len = load_be32(bytes + 12),
          .seq = load_be32(bytes + 16),
          .id = bytes[20]};
}

void lsm_print(const char* prefix, uint64_t offset, const uint8_t* bytes) {
  const lsm_seg_hdr header = lsm_seg_hdr_from_bytes(bytes);
  if (header.magic != LSM_DIR_MAGIC && header.magic != LSM_LEAF_MAGIC) {
    std::printf("%s\"lsm\": {\"offset\": %" PRIu64 ", \"error\": \"wrong magic %08x\"}", prefix,
                offset, header.magic);
    return;
  }
  std::printf("%s\"%s\": {\"offset\": %" PRIu64
              ", \"magic\": \"%.4s\", \"version\": %u, \"encoding\": \"%02x\", \"count\": %u, "
              "\"len\": %u, \"zlen\": %u, \"seq\": %u, \"id\": %u}",
              prefix, header.magic == LSM_DIR_MAGIC ? "dir" : "leaf", offset,
              reinterpret_cast<const char*>(bytes), header.version, header.payload.encoding,
              header.payload.count, header.payload.plain_len, header.stored_len, header.seq,
              header.id);
}

void lsm_pack_nodes(const lsm_mem_tree& batch, const lsm_seg_hdr& blank, bool fixed_lengths,
                    uint32_t overhead, lsm_packed_nodes& packed) {
  packed.nodes.clear();
  lsm_packer packer(batch, fixed_lengths, blank.magic == LSM_DIR_MAGIC, LSM_NODE_MAX_SIZE,
                    overhead);
  const auto buffer = std::make_unique_for_overwrite<uint8_t[]>(LSM_NODE_MAX_SIZE);
  packed.bytes.clear();
  packed.bytes.reserve(batch.bytes + batch.bytes / 8);
  for (uint32_t entries = 0; !packer.done();) {
    packer.begin({buffer.get() + LSM_NODE_HEADER_SIZE, LSM_NODE_MAX_SIZE - LSM_NODE_HEADER_SIZE});
    lsm_seg_hdr header = blank;
    header.payload.count = static_cast<uint16_t>(pack_node(packer));
    header.payload.plain_len = packer.plain_len();
    header.stored_len = packer.packed_len();
    lsm_seg_hdr_to_bytes(header, buffer.get());

    entries += header.payload.count;
    packed.nodes.push_back({header, packed.bytes.size(), entries - 1});
    packed.bytes.insert(packed.bytes.end(), buffer.get(),
                        buffer.get() + LSM_NODE_HEADER_SIZE + header.stored_len);
  }
}
