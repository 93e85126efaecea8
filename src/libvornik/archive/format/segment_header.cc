#include "libvornik/archive/format/segment_header.h"

#include <algorithm>

#include "libvornik/base/big_endian.h"
#include "libvornik/pages/format.h"

namespace {

constexpr uint8_t kMaxCacheLevel = 3;
constexpr uint32_t kMaxBodySize =
    AR_SEGMENT_MAX_PAGES * AR_PAGE_PAYLOAD_SIZE - AR_SEGMENT_HEADER_SIZE;

}  // namespace

void ar_segment_write_hdr(const ar_segment_header& header,
                          std::span<uint8_t, AR_SEGMENT_HEADER_SIZE> bytes) {
  std::fill(bytes.begin(), bytes.end(), 0);
  bytes[0] = 'S';
  bytes[1] = header.encrypted ? 'E' : 'G';
  bytes[2] = static_cast<uint8_t>(header.compression);
  bytes[3] = header.cache_level;
  store_be32(&bytes[4], header.body_size);
  store_be32(&bytes[8], header.plain_size);
  store_be32(&bytes[12], header.key_id);
  store_be64(&bytes[16], header.segment_id);
  store_be32(&bytes[24], header.body_crc);
}

bool ar_segment_read_hdr(std::span<const uint8_t, AR_SEGMENT_HEADER_SIZE> bytes,
                         ar_segment_header* header) {
  *header = {.encrypted = bytes[1] == 'E',
             .compression = static_cast<ar_compression>(bytes[2]),
             .cache_level = bytes[3],
             .body_size = load_be32(&bytes[4]),
             .plain_size = load_be32(&bytes[8]),
             .key_id = load_be32(&bytes[12]),
             .segment_id = load_be64(&bytes[16]),
             .body_crc = load_be32(&bytes[24])};
  return bytes[0] == 'S' && (bytes[1] == 'E' || bytes[1] == 'G') &&
         header->compression <= ar_compression::zlib && header->cache_level <= kMaxCacheLevel &&
         header->body_size <= kMaxBodySize && header->plain_size <= AR_SEGMENT_MAX_PLAIN_SIZE;
}
