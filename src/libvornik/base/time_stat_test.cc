#include "libvornik/base/time_stat.h"

#include <gtest/gtest.h>

namespace {

TEST(TimeStat, OverlappingIntervalsAreOneAndAMoveLosesNoTime) {
  ar_perf_time_stat stat;
  EXPECT_EQ(ar_perf_time_stat_dump(&stat), "");
  ar_perf_time_stat_start(&stat);
  stat.start -= 100'000'000;
  { const ar_timed_scope inner(stat); }
  EXPECT_EQ(stat.count, 0u);
  EXPECT_EQ(ar_perf_time_stat_count(&stat), 1u);

  ar_perf_time_stat sum;
  ar_perf_time_stat_move(&sum, &stat);
  EXPECT_GE(sum.total, 100'000'000u);
  ar_perf_time_stat_stop(&stat);
  EXPECT_LT(stat.total, 100'000'000u);
  ar_perf_time_stat_move(&sum, &stat);
  EXPECT_EQ(sum.count, 1u);

  stat = {.total = 12'999, .max = 7'000, .count = 3};
  EXPECT_EQ(ar_perf_time_stat_dump(&stat), "3 times, 12ms total, 7ms max, 4ms average");
}

}  // namespace
