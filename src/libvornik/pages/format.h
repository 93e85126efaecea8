// The bytes of a page: an 8-byte header with type and checksum, and the payload (docs/pages.md).
// Nothing here needs the event loop, and only a repair changes a page that is checked.
#pragma once

#include <cstdint>

inline constexpr uint32_t AR_PAGE_SIZE = 4096;
inline constexpr uint32_t AR_PAGE_HEADER_SIZE = 8;
inline constexpr uint32_t AR_PAGE_PAYLOAD_SIZE = AR_PAGE_SIZE - AR_PAGE_HEADER_SIZE;
inline constexpr uint8_t AR_PAGE_MAGIC = 'A';

// Byte 1 of a page.
enum ar_page_type : uint8_t {
  AR_PAGE_NONE = 0,
  AR_PAGE_HDR = 1,
  AR_PAGE_CI = 2,
  AR_PAGE_LSM_LEAF = 3,
  AR_PAGE_LSM_DIR = 4,
  AR_PAGE_GOLOMB = 5,
  AR_PAGE_DATA = 255,
};

// The name of the type in the low byte; "UNKNOWN" if it has none.
const char* pg_get_type_text(uint32_t type);

// How many pages hold `length` bytes in their payloads.
constexpr uint32_t get_nr_pages_for_data(uint32_t length) {
  return static_cast<uint32_t>((uint64_t{length} + AR_PAGE_PAYLOAD_SIZE - 1) /
                               AR_PAGE_PAYLOAD_SIZE);
}

// Writes the header with a checksum of 0.
void ar_page_prepare_header(uint8_t* bytes, uint8_t type);
// Writes the header of a page whose payload is filled, and gives the checksum.
uint32_t ar_page_fill_header(uint8_t* bytes, uint8_t type);

// The checksum that the header holds.
uint32_t ar_page_stored_crc(const uint8_t* bytes);

// 0 for a valid page, 1 for one that is valid after a flipped bit was put right in `bytes`, else
// AR_ERR_CORRUPTED. `offset` is for the log. A `length` below a page is a fatal report.
int ar_page_verify(uint8_t* bytes, uint32_t length, uint64_t offset, bool check_crc);
// The same without the look at magic, type and order.
int check_crc_and_try_to_fix_bit_flips(uint8_t* bytes, uint64_t offset);
// The type of a page that is valid as it is; else AR_PAGE_NONE.
uint8_t ar_page_type_if_intact(const uint8_t* bytes);

struct ar_page_crc {
  uint32_t stored;
  uint32_t computed;
  const char* status;  // "Hole", "Wrong magic", "CRC mismatch", "Order mismatch" or "OK".
};
ar_page_crc get_page_crc(const uint8_t* bytes);
