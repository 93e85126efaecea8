#include "trelvik/logging/vocabulary/words.h"

#include <gmock/gmock.h>

namespace Logging {
namespace {

TEST(Words, Flags) {
  EXPECT_EQ(GetFlagsString(kStandardFlags),
            "OF_TIMESTAMP | OF_TZD | OF_TID | OF_SIGNATURE | OF_DUMPERROR | OF_NATIVE_EOL");
  EXPECT_EQ(GetFlagsString(3), "<none>");

  const std::pair<const char*, std::optional<uint32_t>> cases[] = {
      {"TZD", OF_TZD}, {"sign", OF_SIGNATURE},         {"0x4003", 0}, {"30h", 0x30},
      {"", 0},         {"of_native_eol", std::nullopt}};
  for (const auto& [word, expected] : cases) {
    uint32_t flags = 0;
    EXPECT_EQ(AppendFlag(word, flags), expected.has_value()) << word;
    EXPECT_EQ(flags, expected.value_or(0)) << word;
  }
}

TEST(Words, Numbers) {
  const std::pair<const char*, std::optional<int64_t>> cases[] = {
      {"10", 10}, {"-3", -3},           {"0x1A", 26},           {"1Ah", 26}, {"", 0}, {"0x", 0},
      {"h", 0},   {"1A", std::nullopt}, {"0x1Ah", std::nullopt}};
  for (const auto& [text, expected] : cases) EXPECT_EQ(StrTol(text), expected) << text;
  EXPECT_EQ(ParseDword("12abc"), 12U);
  EXPECT_EQ(ParseDword("0x10"), 0U);
  EXPECT_EQ(ParseDword("-1"), kNoLimit);
}

TEST(Words, LevelsSwitchesAndCodes) {
  EXPECT_EQ(StringToLevel("Critical"), kCritical);
  EXPECT_EQ(StringToLevel("2"), std::nullopt);
  EXPECT_EQ(StringToLevel(""), std::nullopt);
  EXPECT_EQ(GetLevelString(0), "");
  EXPECT_EQ(ParseCompression("Yes"), LogScopeConfig::kChunkedGzip);
  EXPECT_EQ(ParseCompression("OLD"), LogScopeConfig::kCompressRotated);
  EXPECT_EQ(ParseCompression("on"), LogScopeConfig::kPlain);
  EXPECT_EQ(FormatError(12), "12");
}

TEST(Words, ParameterLists) {
  EXPECT_EQ(ParseParams("a=1,,b,c==2,a=3,d="), (ParamList{{"a", "1"}, {"c", "=2"}, {"d", ""}}));
  EXPECT_THAT(Split(";a;;b;", ';'), testing::ElementsAre("a", "b"));
}

}  // namespace
}  // namespace Logging
