#include "trelvik/core/text/base64.h"

#include <gtest/gtest.h>

namespace Base64 {
namespace {

std::optional<std::string> Decoded(std::string_view text, bool strict) {
  const auto bytes = Decode(text, strict);
  EXPECT_EQ(Decode(Common::Widen(text), strict), bytes);
  return bytes ? std::optional(std::string(bytes->begin(), bytes->end())) : std::nullopt;
}

TEST(Base64, KnownTexts) {
  const std::pair<const char*, const char*> cases[] = {
      {"", ""},        {"f", "Zg=="},          {"fo", "Zm8="},
      {"foo", "Zm9v"}, {"foobar", "Zm9vYmFy"}, {"\xFB\xEF\xFF\x80", "++//gA=="},
  };
  for (const auto& [bytes, text] : cases) {
    EXPECT_EQ(Encode(bytes), text);
    EXPECT_EQ(Decoded(text, true), bytes);
  }
  EXPECT_EQ(Encode("f", /*pad=*/false), "Zg");
  EXPECT_EQ(Decoded(" Z\tg\r\n= =\n", true), "f");
}

TEST(Base64, OnlyStrictDecodingNeedsThePadding) {
  for (const auto& [text, bytes] : {std::pair{"Zg", "f"}, {"Zg=", "f"}, {"Zm8", "fo"}}) {
    EXPECT_FALSE(Decoded(text, true)) << text;
    EXPECT_EQ(Decoded(text, false), bytes);
  }
}

TEST(Base64, RefusesWhatIsNotBase64) {
  for (const char* text : {"Z", "Z===", "=", "Zm9v=", "Zm8==", "Zm*v", "Zm9\xF6", "Zg==Zg=="}) {
    EXPECT_FALSE(Decoded(text, true) || Decoded(text, false)) << text;
  }
  EXPECT_FALSE(Decode(u"Zm9\u0176")) << "only its low byte is a digit";
}

}  // namespace
}  // namespace Base64
