#include "trelvik/core/text/utf8.h"

#include <gtest/gtest.h>
#include <unicode/unistr.h>

namespace Common {
namespace {

using namespace std::string_literals;

TEST(Utf8, AgreesWithIcuOnEveryCharacter) {
  icu::UnicodeString all;
  for (UChar32 code_point = 1; code_point <= 0x10FFFF; ++code_point) {
    if (!U_IS_SURROGATE(code_point)) all.append(code_point);
  }
  std::string narrow;
  all.toUTF8String(narrow);
  const StringView wide(all.getBuffer(), all.length());

  String decoded;
  EXPECT_TRUE(ConvertFromUtf8(decoded, narrow));
  EXPECT_TRUE(decoded == wide);
  EXPECT_TRUE(ConvertToUtf8(wide) == narrow);
}

TEST(Utf8, LoneSurrogatesSurvive) {
  const String lone = {0xDC00, 0xD800, u'a', 0xD800};
  const std::string narrow = ConvertToUtf8(lone);
  EXPECT_EQ(narrow,
            "\xED\xB0\x80\xED\xA0\x80"
            "a\xED\xA0\x80");
  String decoded;
  EXPECT_TRUE(ConvertFromUtf8(decoded, narrow));
  EXPECT_EQ(decoded, lone);
}

TEST(Utf8, StopsAtAZero) {
  EXPECT_EQ(ConvertToUtf8(u"a\0b"s), "a");
  EXPECT_EQ(ConvertFromUtf8("a\0b"s), u"a");
}

TEST(Utf8, DamageIsReportedAndDecodingGoesOn) {
  const std::pair<std::string_view, String> cases[] = {
      {"\xFFz", u"\uFFFDz"},           {"\x80z", u"\uFFFDz"},
      {"\xC0\x80z", u"\0z"s},          {"\xE0\x81\x81", u"A"},
      {"\xF0\x82\x82\xAC", u"\u20AC"}, {"\xF4\x90\x80\x80z", u"\uFFFDz"},
      {"\xE2\x82z", u"\uFFFD\uFFFDz"}, {std::string_view("\xE2\x82\xAC", 2), u"\uFFFD\uFFFD"},
  };
  for (const auto& [bytes, expected] : cases) {
    String decoded = u"old";
    EXPECT_FALSE(ConvertFromUtf8(decoded, bytes)) << testing::PrintToString(bytes);
    EXPECT_EQ(decoded, expected);
  }
}

}  // namespace
}  // namespace Common
