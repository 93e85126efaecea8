#include "libvornik/base/hex.h"

#include <gtest/gtest.h>

namespace {

TEST(Hex, IsCutWithDotsWhereItDoesNotFit) {
  const uint8_t bytes[] = {0x00, 0xAB, 0x10, 0xFF};
  EXPECT_EQ(hex_encode(bytes), "00ab10ff");
  const std::pair<size_t, const char*> cases[] = {{9, "00ab10ff"}, {8, "00ab..."}, {7, "00a..."},
                                                  {4, "..."},      {3, ".."},      {0, ""}};
  for (const auto& [room, text] : cases) EXPECT_EQ(hex_dump_str(bytes, room), text);
}

}  // namespace
