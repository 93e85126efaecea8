// How long something was going on. Intervals that overlap count as one. Event loop only.
#pragma once

#include <cstdint>
#include <string>

// Times are in microseconds. The fields know only of finished intervals.
struct ar_perf_time_stat {
  uint64_t start = 0;
  uint64_t total = 0;
  uint64_t max = 0;
  uint32_t count = 0;
  uint32_t nesting = 0;
};

void ar_perf_time_stat_start(ar_perf_time_stat* stat);
// Without a start it is a fatal report.
void ar_perf_time_stat_stop(ar_perf_time_stat* stat);

// Readings that include the running interval.
uint64_t ar_perf_time_stat_total(const ar_perf_time_stat* stat);
uint64_t ar_perf_time_stat_max(const ar_perf_time_stat* stat);
uint32_t ar_perf_time_stat_count(const ar_perf_time_stat* stat);

// Adds the readings of `source` to `destination` and lets `source` begin anew, still running if it
// was.
void ar_perf_time_stat_move(ar_perf_time_stat* destination, ar_perf_time_stat* source);

// "3 times, 12ms total, 7ms max, 4ms average"; empty while nothing was timed.
std::string ar_perf_time_stat_dump(const ar_perf_time_stat* stat);

// Times a scope.
class ar_timed_scope {
 public:
  explicit ar_timed_scope(ar_perf_time_stat& stat) : stat_(stat) {
    ar_perf_time_stat_start(&stat_);
  }
  ar_timed_scope(const ar_timed_scope&) = delete;
  ar_timed_scope& operator=(const ar_timed_scope&) = delete;
  ~ar_timed_scope() { ar_perf_time_stat_stop(&stat_); }

 private:
  ar_perf_time_stat& stat_;
};
