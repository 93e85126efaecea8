#include "libvornik/packing/golomb.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "libvornik/packing/testing/from_hex.h"

namespace {

std::vector<uint8_t> Encoded(const std::vector<uint64_t>& gaps) {
  golomb_encoder encoder;
  golomb_init_encode_ctx(encoder);
  for (const uint64_t gap : gaps) golomb_encode_mod256(encoder, gap);
  golomb_fini_encode_ctx(encoder);
  return encoder.bytes;
}

TEST(Golomb, CodesHaveTheseBytes) {
  const struct {
    std::vector<uint64_t> gaps;
    const char* bytes;
  } cases[] = {
      {{}, ""},
      {{255}, "7F80 0000 0000 0000"},
      {{0, 255, 256}, "003F E000 0000 0000"},
      {{2047, 2047, 2047, 2047}, "FEFF FEFF FEFF FEFF"},
      {{2047, 2047, 2047, 2047, 1}, "FEFF FEFF FEFF FEFF 0080 0000 0000 0000"},
      {{2048}, "FF00 8000 0000 0000"},
      {{70000}, "FF10 1117 0000 0000"},
      {{1 << 24}, "FF30 0010 0000 0000"},
      {{~uint64_t{0}}, "FF70 0FFF FFFF FFFF FFFF F000 0000 0000"},
  };
  for (const auto& [gaps, hex] : cases) {
    const std::vector<uint8_t> bytes = BytesOfHex(hex);
    EXPECT_EQ(Encoded(gaps), bytes) << hex;
    golomb_decoder decoder;
    golomb_init_decode_ctx(decoder, bytes);
    for (const uint64_t gap : gaps) EXPECT_EQ(golomb_decode_mod256(decoder), gap);
    EXPECT_FALSE(decoder.damaged);
  }
}

TEST(Golomb, IndexFindsTheMembersAndNothingElse) {
  std::mt19937 random;
  for (const size_t count : {0, 1, 128, 129, 700}) {
    for (const uint64_t first : {0, 5}) {
      std::vector<uint64_t> gaps;
      std::set<uint64_t> members;
      uint64_t sum = 0;
      while (gaps.size() < count) {
        gaps.push_back(gaps.empty() ? first : 1 + random() % (gaps.size() % 50 ? 100 : 5000));
        members.insert(sum += gaps.back());
      }
      const auto index = golomb_index_create(Encoded(gaps), count, 128);
      ASSERT_TRUE(index);
      EXPECT_EQ(index->entries.size(), (count + 127) / 128);
      for (uint64_t value = 0; value < sum + 300; ++value) {
        ASSERT_EQ(golomb_index_find_mod256(*index, value), members.contains(value)) << value;
      }
    }
  }
}

TEST(Golomb, IndexRefusesDamage) {
  // A width that the encoder never uses is none.
  EXPECT_TRUE(golomb_index_create(BytesOfHex("FF20 0000 1000 0000"), 1, 128));
  EXPECT_FALSE(golomb_index_create(BytesOfHex("FF80 0000 0000 0000"), 1, 128));
  EXPECT_FALSE(golomb_index_create(BytesOfHex("FEFF FEFF FEFF FEFF"), 5, 128));
  EXPECT_FALSE(golomb_index_create(BytesOfHex("0000 0000 0000 0000"), uint64_t{1} << 60, 128));
  EXPECT_FALSE(golomb_index_create(BytesOfHex("0000"), 1, 128));
  EXPECT_FALSE(golomb_index_create(Encoded({~uint64_t{0}, 1}), 2, 128));
}

}  // namespace
