#include "trelvik/core/text/numbers.h"

#include <gtest/gtest.h>

#include <optional>

namespace {

TEST(Numbers, TextToNumberIsStrict) {
  const struct {
    const char* text;
    uint8_t base;
    std::optional<uint64_t> expected;
  } cases[] = {
      {"  123  ", 10, 123},
      {"0x1F", 10, 31},
      {"00X10", 10, 16},
      {"1fh ", 10, 31},
      {"18446744073709551615", 10, UINT64_MAX},
      {"18446744073709551616", 10, {}},
      {"", 10, {}},
      {"0x", 10, {}},
      {"h", 10, {}},
      {"x1F", 10, {}},
      {"1x1", 10, {}},
      {"0x1Fh", 10, {}},
      {"1F h", 10, {}},
      {"1F", 10, {}},
      {"1 2", 10, {}},
      {"-1", 10, {}},
      {"\t1", 10, {}},
      {"fF", 16, 255},
      {"0x1", 16, {}},
      {"1h", 16, {}},
      {"zh", 36, 35 * 36 + 17},
      {"2", 2, {}},
  };
  for (const auto& [text, base, expected] : cases) {
    uint64_t value = 99;
    const bool accepted = TextToNumber(value, text, base);
    EXPECT_EQ(accepted ? std::optional(value) : std::nullopt, expected) << text;
  }
  uint64_t value = 0;
  EXPECT_FALSE(TextToNumber(value, u"\u0131")) << "only its low byte is a digit";
}

TEST(Numbers, FromStringIsLenient) {
  EXPECT_EQ(Core::FromString(u" +12abc"), 12);
  EXPECT_EQ(Core::FromString(u"abc"), 0);
  EXPECT_EQ(Core::FromString(u"4294967297"), 1);
  EXPECT_EQ(Core::FromString(std::string(62, '0') + "78"), 7);
  EXPECT_EQ(Core::Detail::ReadNumber(u"123456", 2, 3), 345);
  EXPECT_EQ(Core::Detail::ReadNumber(u"1", 2, 3), 0);
}

TEST(Numbers, AreWritten) {
  EXPECT_EQ(HexNumberToText(0x1A), u"0000001A");
  EXPECT_EQ(HexNumberToText(0x1A, kHexPrefix), u"0x0000001A");
  EXPECT_EQ(HexNumberToText(0x1A, kHexSuffix | kHexUpperCaseMarks), u"00000001AH");
  EXPECT_EQ(Common::ToString(INT64_MIN), u"-9223372036854775808");
  EXPECT_EQ(Common::ToString(UINT64_MAX), u"18446744073709551615");
  EXPECT_EQ(Common::ToString(1234567.0), u"1.23457e+06");
}

}  // namespace
