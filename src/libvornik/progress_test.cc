#include "libvornik/progress.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(Progress, CallsBackAtMostOnceASecondAndOnceAtTheEnd) {
  std::vector<uint32_t> told;
  ar_progress progress{.callback = [&](const ar_progress& now) { told.push_back(now.permille); }};
  ar_progress_reset(&progress, uint64_t{1} << 62);
  ar_progress_advance(&progress, uint64_t{1} << 60);
  ar_progress_report(&progress, 5);
  progress.last_call_ms += 60'000;
  ar_progress_advance(&progress, uint64_t{1} << 60);
  progress.last_call_ms -= 61'000;
  ar_progress_advance(&progress, uint64_t{1} << 60);
  ar_progress_complete(&progress);
  ar_progress_complete(&progress);
  EXPECT_EQ(told, (std::vector<uint32_t>{250, 750, 1000}));

  ar_progress_reset(&progress, 0);
  ar_progress_complete(&progress);
  EXPECT_EQ(told.size(), 4);
}

}  // namespace
