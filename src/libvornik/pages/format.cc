#include "libvornik/pages/format.h"

#include <bit>
#include <cinttypes>
#include <optional>

#include "libkiv_io/bug.h"
#include "libkiv_io/checksum.h"
#include "libkiv_io/log.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/error.h"

namespace {

constexpr size_t kMagicAt = 0;
constexpr size_t kTypeAt = 1;
constexpr size_t kOrderAt = 2;
constexpr size_t kCrcAt = 4;

constexpr uint32_t kCrcOfZeros = 0x98F94189;
constexpr uint32_t kCrcPolynomial = 0x82F63B78;

// The page is left alone, since a worker may be writing it to the storage.
uint32_t compute_crc(const uint8_t* bytes) {
  const uint8_t header[AR_PAGE_HEADER_SIZE] = {bytes[0], bytes[1], bytes[2], bytes[3]};
  return kiv_crc32up(kiv_crc32(header, sizeof header), bytes + AR_PAGE_HEADER_SIZE,
                     AR_PAGE_PAYLOAD_SIZE);
}

// What a flipped bit does to a CRC depends only on how many bits follow it, and each of those is
// one more step of the division. So all bits are tried, from the last back, without summing again.
std::optional<uint32_t> find_flipped_bit(uint32_t difference) {
  uint32_t effect = 1;
  for (uint32_t bit = AR_PAGE_SIZE * 8; bit-- > 0;) {
    effect = (effect >> 1) ^ (effect & 1 ? kCrcPolynomial : 0);
    const bool in_crc = bit / 8 >= kCrcAt && bit / 8 < AR_PAGE_HEADER_SIZE;
    if (effect == difference && !in_crc) return bit;
  }
  return std::nullopt;
}

bool has_valid_header(const uint8_t* bytes) {
  return bytes[kMagicAt] == AR_PAGE_MAGIC && bytes[kTypeAt] != AR_PAGE_NONE && bytes[kOrderAt] == 0;
}

const char* status_of(const uint8_t* bytes, uint32_t stored, uint32_t computed) {
  if (bytes[kMagicAt] == 0 && stored == 0 && computed == kCrcOfZeros) return "Hole";
  if (bytes[kMagicAt] != AR_PAGE_MAGIC) return "Wrong magic";
  if (stored != computed) return "CRC mismatch";
  return bytes[kOrderAt] != 0 ? "Order mismatch" : "OK";
}

}  // namespace

const char* pg_get_type_text(uint32_t type) {
  switch (static_cast<uint8_t>(type)) {
    case AR_PAGE_HDR:
      return "HDR";
    case AR_PAGE_CI:
      return "CI";
    case AR_PAGE_LSM_LEAF:
      return "LSM_LEAF";
    case AR_PAGE_LSM_DIR:
      return "LSM_DIR";
    case AR_PAGE_GOLOMB:
      return "GOLOMB";
    case AR_PAGE_DATA:
      return "DATA";
    default:
      return "UNKNOWN";
  }
}

void ar_page_prepare_header(uint8_t* bytes, uint8_t type) {
  store_be64(bytes, 0);
  bytes[kMagicAt] = AR_PAGE_MAGIC;
  bytes[kTypeAt] = type;
}

uint32_t ar_page_fill_header(uint8_t* bytes, uint8_t type) {
  ar_page_prepare_header(bytes, type);
  const uint32_t crc = kiv_crc32(bytes, AR_PAGE_SIZE);
  store_be32(bytes + kCrcAt, crc);
  return crc;
}

uint32_t ar_page_stored_crc(const uint8_t* bytes) { return load_be32(bytes + kCrcAt); }

int ar_page_verify(uint8_t* bytes, uint32_t length, uint64_t offset, bool check_crc) {
  KIV_ASSERT(length >= AR_PAGE_SIZE);
  if (!has_valid_header(bytes)) return AR_ERR_CORRUPTED;
  return check_crc ? check_crc_and_try_to_fix_bit_flips(bytes, offset) : 0;
}

int check_crc_and_try_to_fix_bit_flips(uint8_t* bytes, uint64_t offset) {
  const uint32_t stored = ar_page_stored_crc(bytes);
  const uint32_t computed = compute_crc(bytes);
  if (stored == computed) return 0;

  if (std::has_single_bit(stored ^ computed)) {
    kiv_log(KIV_LOG_ERROR, "pg at %" PRIu64 " bit flip in crc: read %08x should be %08x", offset,
            stored, computed);
    store_be32(bytes + kCrcAt, computed);
    return 1;
  }

  const std::optional<uint32_t> flipped = find_flipped_bit(stored ^ computed);
  if (!flipped) return AR_ERR_CORRUPTED;
  const uint32_t byte = *flipped / 8;
  const int bit = static_cast<int>(*flipped % 8);
  const int was = bytes[byte] >> bit & 1;
  kiv_log(KIV_LOG_ERROR, "pg at %" PRIu64 " fix %d->%d bit %d in byte #%x", offset, was, was ^ 1,
          bit, byte);
  bytes[byte] ^= static_cast<uint8_t>(1 << bit);
  return 1;
}

uint8_t ar_page_type_if_intact(const uint8_t* bytes) {
  const bool intact = has_valid_header(bytes) && ar_page_stored_crc(bytes) == compute_crc(bytes);
  return intact ? bytes[kTypeAt] : uint8_t{AR_PAGE_NONE};
}

ar_page_crc get_page_crc(const uint8_t* bytes) {
  const uint32_t stored = ar_page_stored_crc(bytes);
  const uint32_t computed = compute_crc(bytes);
  return {stored, computed, status_of(bytes, stored, computed)};
}
