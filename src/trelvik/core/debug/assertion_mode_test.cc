#include "trelvik/core/debug/assertion_mode.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

TEST(AssertionMode, IsANumberOrWordsOrOff) {
  const std::pair<std::string, std::optional<AssertionMode>> cases[] = {
      {"0x4", 0x4},
      {"0X24", 0x24},
      {"dead", 0xDEAD},
      {" log  abort", 0x24},
      {"break debug event msgbox stack", 0x5B},
      {"log" + std::string(124, ' ') + "off", 0x4},
      {"off", {}},
      {"0", {}},
      {"off log", {}},
      {"0x4g", {}},
      {"ffffffffffffffff", {}},
  };
  for (const auto& [value, expected] : cases)
    EXPECT_EQ(ParseAssertionMode(value), expected) << value;
}

}  // namespace
}  // namespace Common
