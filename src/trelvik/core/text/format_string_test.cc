#include "trelvik/core/text/format_string.h"

#include <gtest/gtest.h>

namespace Core {
namespace {

TEST(FormatString, FillsWellFormedPlaceholdersOnly) {
  const std::pair<const char*, const char*> cases[] = {
      {"{1}{0}:{1}", "ba:b"},
      {"{01} {{0}} {0{1}", "b {a} {0b"},
      {"{x} {} 0} {0", "{x} {} 0} {0"},
      {"{0} {2} {1}", "a {2} {1}"},
      {"{4294967297}", "b"},
      {"{", "{"},
  };
  for (const auto& [pattern, expected] : cases) {
    EXPECT_EQ(FormatString(pattern, "a", "b"), expected);
    EXPECT_EQ(FormatString(Common::Widen(pattern), "a", "b"), Common::Widen(expected));
  }
  EXPECT_EQ(FormatString("{0}{1}", "{1}", "{0}"), "{1}{0}");
}

TEST(FormatString, TakesEveryKindOfArgumentInBothWidths) {
  const auto format = [](const auto* pattern) {
    return FormatString(pattern, "é", std::string("ü"), u"€", Common::String(u"ß"), uint16_t{65535},
                        UINT64_MAX, -1, static_cast<const char*>(nullptr),
                        static_cast<const char16_t*>(nullptr));
  };
  EXPECT_EQ(format("{0}{1}{2}{3} {4} {5} {6}{7}{8}"), "éü€ß 65535 18446744073709551615 -1");
  EXPECT_EQ(format(u"{0}{1}{2}{3} {4} {5} {6}{7}{8}"), u"éü€ß 65535 18446744073709551615 -1");
}

}  // namespace
}  // namespace Core
