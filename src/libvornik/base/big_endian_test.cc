#include "libvornik/base/big_endian.h"

#include <gmock/gmock.h>

namespace {

TEST(BigEndian, AFieldOfAnyWidthTouchesOnlyItsBytes) {
  uint8_t bytes[] = {9, 9, 9, 9, 9};
  store_be(bytes + 1, 3, 0xAA81'0203);
  store_be(bytes, 0, 1);
  EXPECT_THAT(bytes, testing::ElementsAre(9, 0x81, 2, 3, 9));
  EXPECT_EQ(load_be(bytes + 1, 3), 0x81'0203u);
  EXPECT_EQ(load_be(bytes, 0), 0u);
  EXPECT_EQ(load_be32(bytes + 1), 0x8102'0309u);
}

}  // namespace
