#include "trelvik/tool/descriptors.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

namespace {

// Programs that this one starts inherit the limit, and some cannot bear a high one.
TEST(Descriptors, TheLimitIsRaisedOnlyIfItIsTooLow) {
  rlimit limit;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
  if (limit.rlim_max <= 100) GTEST_SKIP() << "it cannot be raised here";
  for (const auto& [before, after] : {std::pair<rlim_t, rlim_t>(100, 100), {10, limit.rlim_max}}) {
    limit.rlim_cur = before;
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &limit), 0);
    EXPECT_EQ(Tool::SecureDescriptors(), 0);
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
    EXPECT_EQ(limit.rlim_cur, after);
  }
}

}  // namespace
