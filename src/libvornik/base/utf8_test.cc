#include "libvornik/base/utf8.h"

#include <gtest/gtest.h>

#include <string_view>

#include "libkiv_io/checksum.h"
#include "libvornik/base/big_endian.h"

namespace {

TEST(Utf8, DecodesOnlyWholeShortestSequences) {
  constexpr uint32_t kInvalid = 0;
  const std::pair<std::string_view, uint32_t> cases[] = {{"\xC2\x80", 0x80},
                                                         {"\xE2\x82\xAC", 0x20AC},
                                                         {"\xED\xA0\x80", 0xD800},
                                                         {"\xF4\x8F\xBF\xBF", 0x10FFFF},
                                                         {"\xC1\xBF", kInvalid},
                                                         {"\xE0\x9F\xBF", kInvalid},
                                                         {"\xF0\x8F\xBF\xBF", kInvalid},
                                                         {"\xF4\x90\x80\x80", kInvalid},
                                                         {{"\xE2\x82\xAC", 2}, kInvalid},
                                                         {"\xE2\x82\x2C", kInvalid},
                                                         {"\x80\x80", kInvalid},
                                                         {"\xF8\x88\x80\x80\x80", kInvalid}};
  for (const auto& [text, expected] : cases) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
    uint32_t code_point = kInvalid;
    EXPECT_EQ(ar_utf8_tounicode_slow(bytes, text.size(), &code_point),
              expected == kInvalid ? nullptr : bytes + text.size());
    EXPECT_EQ(code_point, expected);
  }
}

TEST(Utf8, UpperCaseIsThatOfUnicode8ForEver) {
  const std::pair<uint32_t, uint32_t> cases[] = {{'a', 'A'},       {0x3B1, 0x391},
                                                 {0x1F80, 0x1F88}, {0x1F0, 0x1F0},
                                                 {0x26A, 0x26A},   {0x10428, 0x10400}};
  for (const auto& [lower, upper] : cases) EXPECT_EQ(ar_unicode_toupper_slow(lower), upper);

  int pairs = 0;
  uint32_t crc = 0;
  for (uint32_t code_point = 0; code_point <= 0x10FFFF; ++code_point) {
    const uint32_t upper = ar_unicode_toupper_slow(code_point);
    if (upper == code_point) continue;
    uint8_t pair[8];
    store_be64(pair, uint64_t{code_point} << 32 | upper);
    crc = kiv_crc32up(crc, pair, sizeof pair);
    ++pairs;
  }
  EXPECT_EQ(pairs, 1241);
  EXPECT_EQ(crc, 0xda330590u) << "stored names would no longer be in order";
}

}  // namespace
