// The first bytes of a segment; its body follows them. docs/slices-and-segments.md has the layout.
#pragma once

#include <cstdint>
#include <span>

inline constexpr uint32_t AR_SEGMENT_HEADER_SIZE = 36;
inline constexpr uint32_t AR_SEGMENT_MAX_PAGES = 255;
inline constexpr uint32_t AR_SEGMENT_MAX_PLAIN_SIZE = 1 << 20;

enum class ar_compression : uint8_t { none = 0, lz4 = 1, zstd = 2, zlib = 3 };

struct ar_segment_header {
  bool encrypted = false;
  ar_compression compression = ar_compression::none;
  uint8_t cache_level = 0;
  uint32_t body_size = 0;  // Compressed, then encrypted.
  uint32_t plain_size = 0;
  uint32_t key_id = 0;
  // Pages of an older segment pass their own checksums; `segment_id` and `body_crc` expose them.
  uint64_t segment_id = 0;
  uint32_t body_crc = 0;
};

void ar_segment_write_hdr(const ar_segment_header& header,
                          std::span<uint8_t, AR_SEGMENT_HEADER_SIZE> bytes);
// False unless the bytes are a header with all its fields in range.
bool ar_segment_read_hdr(std::span<const uint8_t, AR_SEGMENT_HEADER_SIZE> bytes,
                         ar_segment_header* header);
