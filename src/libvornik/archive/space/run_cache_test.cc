#include "libvornik/archive/space/run_cache.h"

#include <gtest/gtest.h>

namespace {

TEST(RunCache, CutsOneBehindTheOtherAndLeavesAShortRestBehind) {
  ar_run_cache cache;
  cache.insert({{5000, 6000}, true});
  cache.insert({{1000, 1300}});
  cache.insert({{0, 255}});
  std::optional<ar_page_range> left;
  EXPECT_FALSE(cache.cut(10));
  ASSERT_TRUE(cache.choose(256, left));
  EXPECT_EQ(cache.cut(10)->start, 1000u);
  EXPECT_EQ(cache.cut(190)->start, 1010u);
  EXPECT_FALSE(cache.cut(200));

  EXPECT_FALSE(cache.choose(1001, left));
  EXPECT_EQ(cache.pages(), 1100u);
  ASSERT_TRUE(cache.choose(256, left));
  EXPECT_EQ(left, ar_page_range({1200, 1300}));
  EXPECT_TRUE(cache.cut(1000)->deallocated);
  EXPECT_EQ(cache.size(), 0u);
}

TEST(RunCache, NothingThatWasDroppedIsHandedOut) {
  ar_run_cache cache;
  cache.insert({{0, 1000}});
  cache.insert({{2000, 3000}});
  cache.insert({{4000, 5000}});
  std::optional<ar_page_range> left;
  ASSERT_TRUE(cache.choose(256, left));

  cache.drop({255, 4744});
  EXPECT_FALSE(cache.cut(1));
  EXPECT_EQ(cache.pages(), 256u);
  ASSERT_TRUE(cache.choose(256, left));
  EXPECT_EQ(cache.cut(256)->start, 4744u);
}

}  // namespace
