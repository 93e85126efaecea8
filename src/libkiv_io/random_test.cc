#include "libkiv_io/random.h"

#include <gmock/gmock.h>

#include <map>

namespace {

TEST(Random, ARangeIsDrawnEvenlyWithBothEndsAndRepeatsWithTheSeed) {
  kiv_rng first, second;
  kiv_srandom(first, 7);
  kiv_srandom(second, 7);
  std::map<std::uint64_t, int> counts;
  for (int i = 0; i < 3000; ++i) {
    const std::uint64_t draw = kiv_rand_range(first, 4, 6);
    ASSERT_EQ(kiv_rand_range(second, 4, 6), draw);
    ++counts[draw];
  }
  const auto often = testing::Gt(900);
  EXPECT_THAT(counts, testing::ElementsAre(testing::Pair(4, often), testing::Pair(5, often),
                                           testing::Pair(6, often)));
  kiv_srandomdev(second);
  EXPECT_NE(kiv_rand_range(first, 0, UINT64_MAX), kiv_rand_range(second, 0, UINT64_MAX));
}

}  // namespace
