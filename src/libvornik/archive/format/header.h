// The archive header "ARCH" to and from bytes: a fixed part and 19 items, each behind its length.
// Nothing here does I/O. docs/archive-format.md has the layout.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "libvornik/archive.h"
#include "libvornik/pages/format.h"

inline constexpr std::string_view AR_HDR_MAGIC = "ARCH";
inline constexpr uint16_t AR_HDR_VERSION = 8;
inline constexpr uint32_t AR_HDR_FIXED_SIZE = 1024;
inline constexpr uint32_t AR_HDR_MAX_LENGTH = 16 << 20;  // Bytes of whole pages.

// Stored offsets and sequences stay below this: beyond any archive, and no sum of two wraps.
inline constexpr uint64_t AR_MAX_STORED_NUMBER = uint64_t{1} << 62;
constexpr bool ar_is_page_offset(uint64_t offset) {
  return offset < AR_MAX_STORED_NUMBER && offset % AR_PAGE_SIZE == 0;
}

enum ar_feature : uint64_t {
  AR_FEATURE_PLAIN_SORT = 1,
  AR_FEATURE_USER_VALUES = 2,
  AR_FEATURE_OBJECT_STORAGE = 4,
  AR_FEATURE_GCM = 8,
  AR_FEATURE_ENCRYPTED_C0 = 16,  // Encrypted maps may keep their newest entries in the header.
  AR_FEATURE_SLICE_DATA_SIZE = 32,
};
inline constexpr uint64_t AR_FEATURES_KNOWN = 0x3F;
// Those that whoever reads, and whoever writes, must know.
inline constexpr uint64_t AR_FEATURES_FOR_READING = 0x1D;
inline constexpr uint64_t AR_FEATURES_FOR_WRITING = 0x3F;

// The fixed part, in one plain struct for each member of the archive that has fields in it.

struct ar_hdr_settings {
  uint8_t compr_lvl = 0;
  uint8_t dedup = 0;
  uint8_t hash_alg = 0;
  uint64_t features = 0;
  uint64_t features_ro = 0;
  uint64_t features_rw = 0;
  uint32_t reuse_delay = 0;
};

struct ar_hdr_position {
  ar_uuid uuid{};
  uint64_t ctime = 0;
  uint64_t mtime = 0;
  uint64_t last_item_id = 0;
  uint32_t flags = 0;  // See `ar_flags_get_write_mode`.
  uint64_t commit_seq = 0;
  uint64_t reuse_seq = 0;
  uint64_t ci_seq = 0;
  uint64_t next_reuse_seq = 0;
  uint64_t next_reuse_time = 0;
  uint64_t first_ci_offs = AR_NO_OFFSET;
  uint64_t first_hdr_offs = AR_NO_OFFSET;
  uint64_t prev_hdr_offs = AR_NO_OFFSET;
  uint64_t ci_offs = AR_NO_OFFSET;
};

struct ar_hdr_keys {
  uint8_t alg = 0;
  uint32_t key_id = 0;
};

struct ar_hdr_space {
  uint64_t fsize = 0;
  uint64_t split_size = 0;
  uint64_t meta_area_end = 0;
  uint64_t data_area_start = 0;
  uint64_t unused = 0;
  uint64_t deallocated = 0;
  uint64_t chain_start_pg = 0;
};

struct ar_hdr_slices {
  uint32_t next_sid = 0;
  uint32_t count = 0;
  uint32_t deleted_count = 0;
  uint32_t reserved = 0;  // Is carried from header to header.
  uint32_t cur_sid = 0;
  std::array<uint8_t, 132> current{};
  uint32_t last_sid = 0;
  std::array<uint8_t, 132> last{};
  uint64_t extent_seq = 0;
  uint64_t last_segment_id = 0;
  uint64_t full_begin_seg_id = 0;
  uint64_t full_end_seg_id = 0;
  uint64_t diff_begin_seg_id = 0;
};

struct ar_hdr_sizes {
  uint64_t data = 0;
  uint64_t compr = 0;
  uint64_t user = 0;
};

struct ar_hdr_notary {
  uint8_t degree = 0;
  uint8_t hash_alg = 0;
  uint8_t completed = 0;
  uint64_t item_id = 0;
};

struct ar_hdr_fixed {
  uint32_t size = 0;  // Of the fixed part and the items.
  uint16_t version = AR_HDR_VERSION;
  ar_hdr_settings settings;
  ar_hdr_position position;
  ar_hdr_keys keys;
  ar_hdr_space space;
  ar_hdr_slices slices;
  ar_hdr_sizes sizes;
  ar_hdr_notary notary;
};

// Both need AR_HDR_FIXED_SIZE bytes. Decoding checks nothing, not even the magic.
void hdr_fixed_to_disk(const ar_hdr_fixed& fixed, std::span<uint8_t> stream);
ar_hdr_fixed hdr_fixed_from_disk(std::span<const uint8_t> stream);

// The write mode in the flags of a header or a commit page.
ar_mode ar_flags_get_write_mode(uint32_t flags);
void ar_flags_set_write_mode(uint32_t& flags, ar_mode mode);

// The bytes of stream that a header of `length` bytes of pages holds.
constexpr uint32_t ar_hdr_len(uint32_t length) {
  return length / AR_PAGE_SIZE * AR_PAGE_PAYLOAD_SIZE;
}

// Checks length, magic, size and version of the header read at `offset`. `id` is for log lines.
int hdr_verify(uint32_t id, std::span<const uint8_t> stream, uint64_t offset);
// 0 or AR_ERR_VERSION.
int hdr_check_version(uint32_t id, uint16_t version);

// The items

enum ar_hdr_item : uint32_t {
  AR_HDR_ITEM_MAP,
  AR_HDR_DATA_MAP,
  AR_HDR_SEGMENT_MAP,
  AR_HDR_DEDUP_MAP,
  AR_HDR_LINK_MAP,
  AR_HDR_SLICE_MAP,
  AR_HDR_UNUSED_MAP,
  AR_HDR_KEY_MAP,
  AR_HDR_NOTARY_MAP,  // From version 7.
  AR_HDR_META,
  AR_HDR_ENCRYPTION,  // Always empty.
  AR_HDR_DEDUP,
  AR_HDR_GOLOMB,  // This, the history and three empty ones from version 8.
  AR_HDR_HISTORY,
  AR_HDR_UNUSED = 17,
  AR_HDR_VOLUMES,
  AR_HDR_ITEM_COUNT,
};

// Views into the stream.
using ar_hdr_items = std::array<std::span<const uint8_t>, AR_HDR_ITEM_COUNT>;

// Finds the items within the header's size, or within `stream` if that is shorter. It must hold the
// fixed part. After AR_ERR_CORRUPTED, `items` has those before the damage.
int hdr_split_var_part(uint32_t id, ar_hdr_items& items, std::span<const uint8_t> stream);

// The bytes that an item of this length takes.
constexpr uint64_t hdr_item_size(uint64_t length) { return (4 + length + 3) / 4 * 4; }
// The bytes of a header's stream.
uint64_t hdr_size(uint16_t version, const ar_hdr_items& items);

// The stream of a header, with its size filled in, and without the items that its version lacks.
std::vector<uint8_t> hdr_join(ar_hdr_fixed fixed, const ar_hdr_items& items);

// AR_HDR_META

using ar_meta = std::array<std::string, AR_META_COUNT>;

// "type", "display_name" and so on.
const char* ar_meta_key_name(uint32_t key);
std::vector<uint8_t> meta2bq(const ar_meta& meta);
// The strings that are whole, at most AR_META_COUNT, in the order of their keys.
std::vector<std::string> meta_decode(std::span<const uint8_t> item);

// AR_HDR_DEDUP

struct ar_hash_window {
  uint32_t width = 4096;
  uint32_t step = 4096;
  uint32_t bits = 6;

  bool valid() const { return width >= 1 && width <= 4096 && step >= 1 && bits >= 1 && bits <= 16; }
};

std::vector<uint8_t> dedup2bq(const ar_hash_window& window);
// An empty item gives the defaults. 0 or AR_ERR_CORRUPTED.
int dedup_decode(uint32_t id, std::span<const uint8_t> item, ar_hash_window& window);

// AR_HDR_HISTORY: the size of an archive on object storage over the last year.

struct murel_history {
  uint64_t day = 0;
  std::array<uint64_t, 365> sizes{};  // `sizes[k]` is that of day `day - k`.
};
inline constexpr uint32_t AR_HDR_HISTORY_SIZE = 2928;

constexpr uint64_t day_from_ms(uint64_t ms) { return ms / 86'400'000; }

// A history in which the archive has always had `size`.
murel_history murel_history_create(uint64_t now_ms, uint64_t size);
// Enters `size` for today and the days since the last entry, and gives the item.
std::vector<uint8_t> murel2bq(murel_history& history, uint64_t now_ms, uint64_t size);
// 0 or AR_ERR_CORRUPTED; an empty item changes nothing.
int murel_history_parse(uint32_t id, std::span<const uint8_t> item, murel_history& history);
