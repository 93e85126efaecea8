// The packed stream of entries that superblocks and nodes carry; docs/index-trees.md has its bytes.
// Nothing here waits or logs, so workers may call it.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "libvornik/packing/mem_tree.h"

inline constexpr uint8_t LSM_ENCODING_PLAIN = 0;
inline constexpr uint8_t LSM_ENCODING_LZ4 = 1;
inline constexpr uint8_t LSM_ENCODING_ENCRYPTED = 0x80;  // Added to either.

inline constexpr uint32_t LSM_MAX_PACKED_ENTRIES = 65535;
// Of a directory entry: the offset of its child.
inline constexpr uint32_t LSM_DIR_VALUE_LEN = 8;

// Whether a map could have written this entry; its comparator then trusts the key. The key is not
// empty, and fixed lengths are right. Where `key.deleted` is set there is no value to look at: that
// is a deletion marker, or the key of a directory entry.
using lsm_check_fn = bool (*)(lsm_kv key, lsm_kv value, uint32_t max_ext_len);

// What the entries of one map look like.
struct lsm_entry_format {
  bool operator==(const lsm_entry_format&) const = default;

  lsm_order order;
  lsm_check_fn check = nullptr;
  uint32_t key_len = 0;  // 0: keys and values of any length.
  uint32_t val_len = 0;
  uint32_t max_ext_len = 0;
};

// How a payload is stored, as its node header or superblock tells.
struct lsm_payload_info {
  uint8_t encoding = LSM_ENCODING_LZ4;
  uint16_t count = 0;
  uint32_t plain_len = 0;
};

// Whether a node can lie there.
inline bool lsm_is_node_offset(uint64_t offset) { return offset % 4096 == 0 && offset >> 63 == 0; }
uint64_t lsm_val2dirval(lsm_kv value);

// Seven bits in each byte, the lowest first. Both give the number of bytes; decoding gives 0 if
// they end too early or are more than four.
uint32_t encode_u32(uint8_t* to, uint32_t value);
uint32_t decode_u32(std::span<const uint8_t> from, uint32_t& value);

// Packs a tree, from its first entry on, into one payload of LZ4 chunks after another.
class lsm_packer {
 public:
  // `overhead` bytes of every payload's room are left to the cipher.
  lsm_packer(const lsm_mem_tree& source, bool fixed_lengths, bool directory,
             uint32_t plain_capacity, uint32_t overhead);
  ~lsm_packer();

  // Starts a payload, which will be written to `output`.
  void begin(std::span<uint8_t> output);
  // Adds entries to it, up to `max_entries` and `byte_limit` (0: none) more. Gives their number.
  uint32_t pack_2_seg_buf(uint32_t max_entries, uint32_t byte_limit);

  bool done() const { return next_.empty(); }
  uint32_t packed_len() const { return packed_len_; }
  uint32_t plain_len() const { return plain_len_; }

 private:
  struct lz4_stream;

  uint32_t pack_2_buf(uint32_t max_entries, uint32_t budget);
  void pack_to_lz4_encoding(uint32_t plain_start, uint32_t room);

  const bool fixed_lengths_;
  const bool directory_;
  const uint32_t plain_capacity_;
  const uint32_t overhead_;
  const std::unique_ptr<uint8_t[]> plain_;
  const std::unique_ptr<lz4_stream> stream_;
  lsm_mem_node next_;
  std::span<uint8_t> output_;
  uint32_t packed_len_ = 0;
  uint32_t plain_len_ = 0;
};

// Decodes a payload that is not encrypted into a new tree of the array kind, and checks all of it:
// chunks, lengths, count, each entry, and that the keys ascend. The caller bounds `plain_len`.
// Gives what is wrong, or nothing.
[[nodiscard]] std::string entries_buf_2_memtree(std::span<const uint8_t> payload,
                                                const lsm_payload_info& info,
                                                const lsm_entry_format& format, bool directory,
                                                lsm_mem_tree& tree);
