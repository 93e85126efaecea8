#include "trelvik/core/random/guid.h"

#include <gmock/gmock.h>

#include <set>

#include "trelvik/core/error.h"
#include "trelvik/core/testing/assertion_watcher.h"
#include "trelvik/core/testing/error_codes.h"

namespace Common {
namespace {

const std::string kText = "0123abcd-45ef-6789-a0b1-c2d3e4f50617";

TEST(Guid, CreatedOnesAreDistinctAndOfVersionFour) {
  std::set<std::string> texts;
  for (int i = 0; i < 100; ++i) {
    Guid guid;
    ASSERT_TRUE(CreateGuid(guid));
    texts.insert(Guid2Text(guid));
  }
  EXPECT_EQ(texts.size(), 100);
  EXPECT_THAT(texts, testing::Each(testing::MatchesRegex(".{8}-.{4}-4.{3}-[89AB].{3}-.{12}")));
}

TEST(Guid, MisuseIsAnAssertion) {
  Testing::AssertionWatcher assertions;
  Guid guid;
  EXPECT_FALSE(CreateGuid(guid, "name"));
  EXPECT_FALSE(Text2Guid(guid, nullptr));
  EXPECT_EQ(guid, Guid());
  EXPECT_EQ(assertions.Take().size(), 2);
}

TEST(Guid, TextIsReadAndWrittenInUpperCase) {
  const Guid guid = Core::ToGuid(kText);
  EXPECT_EQ(guid,
            (Guid{0x0123ABCD, 0x45EF, 0x6789, {0xA0, 0xB1, 0xC2, 0xD3, 0xE4, 0xF5, 6, 0x17}}));
  EXPECT_EQ(Guid2Text(guid), "0123ABCD-45EF-6789-A0B1-C2D3E4F50617");
}

TEST(Guid, ToGuidAcceptsLessThanIsGuid) {
  const std::pair<std::string, bool> cases[] = {
      {"{" + kText + "}", true},      {"0123abcd 45ef 6789 a0b1 c2d3e4f50617", true},
      {kText.substr(1), false},       {kText + "0", false},
      {kText + " ", false},           {"{" + kText, false},
      {"g" + kText.substr(1), false}, {"", false},
  };
  for (const auto& [text, is_guid] : cases) {
    EXPECT_EQ(IsGuid(text), is_guid) << text;
    try {
      Core::ToGuid(text);
      ADD_FAILURE() << text;
    } catch (const Error& error) {
      EXPECT_EQ(error.Code(), Core::kCannotConvertStringToGuid);
      EXPECT_EQ(Narrow(error.Head()->GetText()), "'" + text + "' is not a GUID.");
    }
  }
}

}  // namespace
}  // namespace Common
