#include "libvornik/base/time_stat.h"

#include <algorithm>
#include <cinttypes>

#include "libkiv_io/bug.h"
#include "libkiv_io/clock.h"
#include "libkiv_io/format.h"

namespace {

uint64_t running_time(const ar_perf_time_stat* stat) {
  return stat->nesting == 0 ? 0 : get_elapsed_time(get_abs_time_fast_us(), stat->start);
}

void add(ar_perf_time_stat* stat, uint64_t total, uint64_t max, uint32_t count) {
  stat->total += total;
  stat->max = std::max(stat->max, max);
  stat->count += count;
}

}  // namespace

void ar_perf_time_stat_start(ar_perf_time_stat* stat) {
  if (stat->nesting++ == 0) stat->start = get_abs_time_fast_us();
}

void ar_perf_time_stat_stop(ar_perf_time_stat* stat) {
  KIV_ASSERT(stat->nesting != 0);
  const uint64_t elapsed = running_time(stat);
  if (--stat->nesting == 0) add(stat, elapsed, elapsed, 1);
}

uint64_t ar_perf_time_stat_total(const ar_perf_time_stat* stat) {
  return stat->total + running_time(stat);
}

uint64_t ar_perf_time_stat_max(const ar_perf_time_stat* stat) {
  return std::max(stat->max, running_time(stat));
}

uint32_t ar_perf_time_stat_count(const ar_perf_time_stat* stat) {
  return stat->count + (stat->nesting != 0 ? 1 : 0);
}

void ar_perf_time_stat_move(ar_perf_time_stat* destination, ar_perf_time_stat* source) {
  // A running interval gives up the time it has had so far, and is counted where it ends.
  add(destination, ar_perf_time_stat_total(source), ar_perf_time_stat_max(source), source->count);
  *source = {.start = get_abs_time_fast_us(), .nesting = source->nesting};
}

std::string ar_perf_time_stat_dump(const ar_perf_time_stat* stat) {
  const uint32_t count = ar_perf_time_stat_count(stat);
  if (count == 0) return {};
  const uint64_t total_ms = ar_perf_time_stat_total(stat) / 1000;
  return kiv_format("%u times, %" PRIu64 "ms total, %" PRIu64 "ms max, %" PRIu64 "ms average",
                    count, total_ms, ar_perf_time_stat_max(stat) / 1000, total_ms / count);
}
