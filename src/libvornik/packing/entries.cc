#include "libvornik/packing/entries.h"

#include <lz4.h>

#include <algorithm>
#include <cstring>

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "libvornik/base/big_endian.h"

namespace {

constexpr uint32_t kMaxVarintLen = 4;
constexpr uint32_t kGroupEntries = 24;
constexpr uint32_t kGroupWordLen = 4;
constexpr uint32_t kChunkHeaderLen = 8;
// A chunk's header and what LZ4 may add to any input.
constexpr uint32_t kChunkReserve = 24;

uint32_t varint_len(uint32_t value) { return 1 + (31 - __builtin_clz(value | 1)) / 7; }

char* chars(uint8_t* bytes) { return reinterpret_cast<char*>(bytes); }
const char* chars(const uint8_t* bytes) { return reinterpret_cast<const char*>(bytes); }

// True if the chunks make exactly `plain`.
bool unpack_lz4(std::span<const uint8_t> chunks, std::span<uint8_t> plain) {
  LZ4_streamDecode_t stream;
  LZ4_setStreamDecode(&stream, nullptr, 0);
  while (!chunks.empty()) {
    if (chunks.size() < kChunkHeaderLen) return false;
    const uint32_t packed_len = load_be32(chunks.data());
    const uint32_t plain_len = load_be32(chunks.data() + 4);
    chunks = chunks.subspan(kChunkHeaderLen);
    if (packed_len > chunks.size() || plain_len > plain.size() || plain_len == 0) return false;
    const int made =
        LZ4_decompress_safe_continue(&stream, chars(chunks.data()), chars(plain.data()),
                                     static_cast<int>(packed_len), static_cast<int>(plain_len));
    if (made != static_cast<int>(plain_len)) return false;
    chunks = chunks.subspan(packed_len);
    plain = plain.subspan(plain_len);
  }
  return plain.empty();
}

std::string too_long(uint32_t needed, uint32_t left) {
  return kiv_format("lsm entry is longer (%u) then segment (%u)", needed, left);
}

// Reads the two lengths in front of an entry, and moves `at` behind them.
bool read_lengths(std::span<const uint8_t> stream, uint32_t& at, uint32_t& key_len,
                  uint32_t& val_len) {
  for (uint32_t* length : {&key_len, &val_len}) {
    const uint32_t taken = decode_u32(stream.subspan(at), *length);
    if (taken == 0 || *length > LSM_MAX_KV_LEN) return false;
    at += taken;
  }
  return key_len != 0;
}

// How many entries the group at `at` has, if it is whole and none of them is deleted; else 0.
uint32_t count_live_group(const lsm_mem_tree& tree, uint32_t at, uint64_t entry_len) {
  if (tree.bytes - at < kGroupWordLen) return 0;
  const uint32_t word = load_be32(tree.data + at);
  const uint32_t count = word >> 24;
  if (count > kGroupEntries || count * entry_len > tree.bytes - at - kGroupWordLen) return 0;
  const uint32_t all_live = (uint32_t{1} << count) - 1;
  return (word & all_live) == all_live ? count : 0;
}

// Puts live entries of one length side by side, which spares them an index. Where there are others
// the stream stays as it is.
bool join_equal_entries(const lsm_entry_format& format, bool directory, uint32_t count,
                        lsm_mem_tree& tree) {
  if (format.key_len == 0) return false;
  const uint32_t val_len = directory ? LSM_DIR_VALUE_LEN : format.val_len;
  const uint32_t entry_len = format.key_len + val_len;
  if (!directory) {
    uint32_t found = 0;
    for (uint32_t at = 0; at < tree.bytes;) {
      const uint32_t group = count_live_group(tree, at, entry_len);
      if (group == 0) return false;
      at += kGroupWordLen + group * entry_len;
      found += group;
    }
    if (found != count) return false;

    uint8_t* to = tree.data;
    for (const uint8_t* from = to; to != tree.data + count * entry_len;) {
      const uint32_t length = (load_be32(from) >> 24) * entry_len;
      std::memmove(to, from + kGroupWordLen, length);
      from += kGroupWordLen + length;
      to += length;
    }
  } else if (uint64_t{count} * entry_len != tree.bytes) {
    return false;
  }
  arr_mem_tree_set_equal(tree, count, format.key_len, val_len);
  return true;
}

// Notes where the entries lie in the plain stream, which stays as it is.
std::string find_entries(const lsm_entry_format& format, bool directory, lsm_mem_tree& tree) {
  const uint32_t end = tree.bytes;
  const uint32_t fixed_val_len = directory ? LSM_DIR_VALUE_LEN : format.val_len;
  uint32_t at = 0;
  uint32_t count = 0;
  uint32_t left_in_group = 0;
  uint32_t live_bits = 0;
  for (; at < end; ++count) {
    bool live = true;
    if (!directory) {
      if (left_in_group == 0) {
        if (end - at < kGroupWordLen) return too_long(kGroupWordLen, end - at);
        live_bits = load_be32(tree.data + at);
        left_in_group = live_bits >> 24;
        if (left_in_group == 0 || left_in_group > kGroupEntries) return "wrong size of a group";
        at += kGroupWordLen;
      }
      live = live_bits & 1;
      live_bits >>= 1;
      --left_in_group;
    }
    uint32_t key_len = format.key_len;
    uint32_t val_len = live ? fixed_val_len : 0;
    if (key_len == 0 && !read_lengths({tree.data, end}, at, key_len, val_len)) {
      return "wrong length of a key or value";
    }
    if (key_len + val_len > end - at) return too_long(key_len + val_len, end - at);
    if (count == tree.entry_capacity) return "more entries than stated";
    tree.slots[count] = {at, !live, static_cast<uint16_t>(key_len), static_cast<uint16_t>(val_len)};
    tree.heads[count] = format.order.head({tree.data + at, key_len});
    at += key_len + val_len;
  }
  if (left_in_group != 0 || count != tree.entry_capacity) return "fewer entries than stated";
  tree.count = count;
  return {};
}

bool is_sound(const lsm_entry_format& format, bool directory, lsm_kv key, lsm_kv value) {
  if (directory) {
    if (value.len != LSM_DIR_VALUE_LEN || !lsm_is_node_offset(lsm_val2dirval(value))) return false;
    key.deleted = true;
  }
  return !format.check || format.check(key, key.deleted ? lsm_kv{} : value, format.max_ext_len);
}

std::string check_entries(const lsm_entry_format& format, bool directory,
                          const lsm_mem_tree& tree) {
  lsm_mem_node entry;
  lsm_mem_node before;
  // All come first, since a comparator may only be given sound keys.
  for (uint32_t i = 0; (directory || format.check) && arr_mem_tree_at(tree, i, entry); ++i) {
    if (!is_sound(format, directory, entry.key, entry.value)) {
      return kiv_format("entry %u is invalid", i);
    }
  }
  for (uint32_t i = 1; i < tree.count; ++i) {
    if (arr_mem_tree_head(tree, i - 1) < arr_mem_tree_head(tree, i)) continue;
    arr_mem_tree_at(tree, i - 1, before);
    arr_mem_tree_at(tree, i, entry);
    if (format.order.compare(before.head, before.key, entry.head, entry.key) >= 0) {
      return kiv_format("entry %u is out of order", i);
    }
  }
  return {};
}

}  // namespace

uint64_t lsm_val2dirval(lsm_kv value) {
  KIV_ASSERT(value.len == LSM_DIR_VALUE_LEN);
  return load_be64(value.data);
}

uint32_t encode_u32(uint8_t* to, uint32_t value) {
  KIV_ASSERT(varint_len(value) <= kMaxVarintLen);
  uint32_t length = 0;
  for (; value >= 0x80; value >>= 7) to[length++] = static_cast<uint8_t>(value | 0x80);
  to[length++] = static_cast<uint8_t>(value);
  return length;
}

uint32_t decode_u32(std::span<const uint8_t> from, uint32_t& value) {
  value = 0;
  for (uint32_t i = 0; i < from.size() && i < kMaxVarintLen; ++i) {
    value |= uint32_t{from[i] & 0x7Fu} << (7 * i);
    if (from[i] < 0x80) return i + 1;
  }
  return 0;
}

struct lsm_packer::lz4_stream {
  LZ4_stream_t state;
};

lsm_packer::lsm_packer(const lsm_mem_tree& source, bool fixed_lengths, bool directory,
                       uint32_t plain_capacity, uint32_t overhead)
    : fixed_lengths_(fixed_lengths),
      directory_(directory),
      plain_capacity_(plain_capacity),
      overhead_(overhead),
      plain_(std::make_unique_for_overwrite<uint8_t[]>(plain_capacity)),
      stream_(std::make_unique_for_overwrite<lz4_stream>()) {
  lsm_mem_node_first(source, next_);
}

lsm_packer::~lsm_packer() = default;

void lsm_packer::begin(std::span<uint8_t> output) {
  output_ = output;
  packed_len_ = plain_len_ = 0;
  LZ4_resetStream(&stream_->state);
}

uint32_t lsm_packer::pack_2_seg_buf(uint32_t max_entries, uint32_t byte_limit) {
  const auto capacity = static_cast<uint32_t>(output_.size());
  const uint32_t end = byte_limit == 0 ? capacity : std::min(capacity, packed_len_ + byte_limit);
  uint32_t packed = 0;
  while (!done() && packed < max_entries && packed_len_ + overhead_ + kChunkReserve < end) {
    // So many bytes fit even if they do not shrink. If they do, the next chunk takes what is left.
    const uint32_t room = end - overhead_ - packed_len_;
    const uint32_t budget = room - kChunkReserve - (room - kChunkReserve + 1) / 256;
    const uint32_t plain_start = plain_len_;
    const uint32_t taken = pack_2_buf(max_entries - packed, budget);
    if (taken == 0) break;
    pack_to_lz4_encoding(plain_start, room);
    packed += taken;
  }
  return packed;
}

uint32_t lsm_packer::pack_2_buf(uint32_t max_entries, uint32_t budget) {
  uint8_t* at = plain_.get() + plain_len_;
  const uint8_t* const end = at + std::min(budget, plain_capacity_ - plain_len_);
  uint8_t* group = nullptr;
  uint32_t group_word = 0;
  uint32_t packed = 0;
  for (; packed < max_entries && !done(); ++packed, lsm_mem_node_next(next_)) {
    const uint32_t key_len = next_.key.len;
    const uint32_t val_len = next_.value.len;
    const uint32_t place = packed % kGroupEntries;
    const bool opens_group = !directory_ && place == 0;
    const uint32_t needed = (opens_group ? kGroupWordLen : 0) + key_len + val_len +
                            (fixed_lengths_ ? 0 : varint_len(key_len) + varint_len(val_len));
    if (needed > end - at) break;

    if (opens_group) {
      group = at;
      group_word = 0;
      at += kGroupWordLen;
    }
    if (group) {
      group_word += 1 << 24 | uint32_t{!next_.key.deleted} << place;
      store_be32(group, group_word);
    }
    if (!fixed_lengths_) {
      at += encode_u32(at, key_len);
      at += encode_u32(at, val_len);
    }
    // In every tree the value follows its key.
    std::memcpy(at, next_.key.data, key_len + val_len);
    at += key_len + val_len;
  }
  plain_len_ = static_cast<uint32_t>(at - plain_.get());
  return packed;
}

void lsm_packer::pack_to_lz4_encoding(uint32_t plain_start, uint32_t room) {
  uint8_t* const chunk = output_.data() + packed_len_;
  const uint32_t plain_len = plain_len_ - plain_start;
  const int length = LZ4_compress_fast_continue(
      &stream_->state, chars(plain_.get() + plain_start), chars(chunk + kChunkHeaderLen),
      static_cast<int>(plain_len), static_cast<int>(room - kChunkHeaderLen), 1);
  KIV_ASSERT(length > 0);
  store_be32(chunk, length);
  store_be32(chunk + 4, plain_len);
  packed_len_ += kChunkHeaderLen + length;
}

std::string entries_buf_2_memtree(std::span<const uint8_t> payload, const lsm_payload_info& info,
                                  const lsm_entry_format& format, bool directory,
                                  lsm_mem_tree& tree) {
  if (info.encoding > LSM_ENCODING_LZ4) return "unknown encoding";
  // No byte of LZ4 stands for more than 255.
  const bool lengths_fit = info.encoding == LSM_ENCODING_PLAIN
                               ? info.plain_len == payload.size()
                               : info.plain_len / 255 <= payload.size();
  if (!lengths_fit || info.count > info.plain_len) return "wrong length of the entries";

  lsm_mem_tree_init(tree, LSM_MEM_TREE_ARRAY, format.order);
  if (format.key_len == 0) {
    arr_mem_tree_allocate(tree, info.count, info.plain_len);
  } else {
    arr_mem_tree_allocate_equal(tree, info.count, info.plain_len);
  }
  tree.bytes = info.plain_len;
  if (info.encoding == LSM_ENCODING_PLAIN) {
    std::copy(payload.begin(), payload.end(), tree.data);
  } else if (!unpack_lz4(payload, {tree.data, tree.bytes})) {
    return "the entries do not decompress";
  }
  if (!join_equal_entries(format, directory, info.count, tree)) {
    if (format.key_len != 0) arr_mem_tree_allocate(tree, info.count, info.plain_len);
    if (std::string fault = find_entries(format, directory, tree); !fault.empty()) return fault;
  }
  return check_entries(format, directory, tree);
}
