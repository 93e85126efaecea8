#include "libvornik/archive/format/segment_header.h"

#include <gtest/gtest.h>

#include "libvornik/base/hex.h"

namespace {

TEST(SegmentHeader, HasTheDocumentedLayoutAndRefusesFieldsOutOfRange) {
  std::array<uint8_t, AR_SEGMENT_HEADER_SIZE> bytes;
  bytes.fill(0xff);
  ar_segment_write_hdr({.encrypted = true,
                        .compression = ar_compression::zstd,
                        .cache_level = 3,
                        .body_size = 0x0404,
                        .plain_size = 1 << 20,
                        .key_id = 0x12,
                        .segment_id = 0x16,
                        .body_crc = 0x24},
                       bytes);
  EXPECT_EQ(hex_encode(bytes),
            "534502030000040400100000000000120000000000000016000000240000000000000000");
  ar_segment_header header;
  EXPECT_TRUE(ar_segment_read_hdr(bytes, &header));

  const std::pair<int, uint8_t> damages[] = {{0, 'T'}, {1, 'F'},  {2, 4},
                                             {3, 4},   {5, 0x10}, {11, 1}};
  for (const auto& [at, value] : damages) {
    auto damaged = bytes;
    damaged[at] = value;
    EXPECT_FALSE(ar_segment_read_hdr(damaged, &header)) << at;
  }
}

}  // namespace
