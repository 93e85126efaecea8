#include "libkiv_io/checksum.h"

#include <gtest/gtest.h>

#include "libkiv_io/random.h"

namespace {

TEST(Checksum, GivesThePublishedValuesAlsoInPieces) {
  const std::vector<char> zeros(4096);
  EXPECT_EQ(kiv_crc32(zeros.data(), zeros.size()), 0x98F94189u);
  EXPECT_EQ(kiv_crc32up(kiv_crc32("1", 1), "23456789", 8), 0xE3069283u);
  EXPECT_EQ(kiv_crc64(kiv_crc64(0, "1", 1), "23456789", 8), 0x995DC9BBDF1939FAu);
  EXPECT_EQ(k33_hash(""), 5381u);
  EXPECT_EQ(k33_hash("a\xff"), (5381u * 33 + 97) * 33 + 255);
}

TEST(Checksum, AgreesWithTheDefinitionAtEveryLengthAndAlignment) {
  unsigned char noise[600];
  ASSERT_TRUE(kiv_get_urandom(noise, sizeof noise).ok());
  for (std::size_t start = 0; start <= sizeof noise; ++start) {
    std::uint32_t crc = ~static_cast<std::uint32_t>(start);
    for (std::size_t at = start; at < sizeof noise; ++at) {
      crc ^= noise[at];
      for (int bit = 0; bit < 8; ++bit) crc = (crc >> 1) ^ (crc & 1 ? 0x82F63B78 : 0);
    }
    EXPECT_EQ(kiv_crc32up(start, noise + start, sizeof noise - start), ~crc);
  }
}

}  // namespace
