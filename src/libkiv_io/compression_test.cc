#include "libkiv_io/compression.h"

#include <gtest/gtest.h>

#include "libkiv_io/random.h"

namespace {

TEST(Compression, TellsNoiseFromDataWithARegularPart) {
  std::vector<char> data(100'001);
  ASSERT_TRUE(kiv_get_urandom(data.data(), data.size()).ok());
  for (const std::size_t size : {0, 1, 5000, 100'001})
    EXPECT_FALSE(lz4_data_compressible(data.data(), size));
  std::fill(data.begin() + 70'000, data.end(), 'x');
  EXPECT_TRUE(lz4_data_compressible(data.data(), data.size()));
}

}  // namespace
