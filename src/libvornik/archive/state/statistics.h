// What an archive counts and times beyond its I/O, and the bottleneck that follows from the times.
#pragma once

#include <cstdint>
#include <functional>

#include "libkiv_io/timer.h"
#include "libvornik/archive/record.h"
#include "libvornik/base/time_stat.h"
#include "libvornik/statistics.h"

// For how long each stage was busy, in microseconds.
struct ar_stage_times {
  uint64_t write = 0;
  uint64_t read = 0;
  uint64_t compression = 0;
  uint64_t decompression = 0;
};

// The busiest stage, if it was busy for more than half of `elapsed`; else the source.
ar_bottleneck ar_find_bottleneck(const ar_stage_times& busy, uint64_t elapsed);

// The member `statistics` of an archive.
class ar_statistics {
 public:
  explicit ar_statistics(archive& ar) : ar_(ar) {}

  // Bytes that streams were asked to write, and have delivered.
  uint64_t user_written = 0;
  uint64_t user_read = 0;

  ar_perf_time_stat commits;
  // Since the last bottleneck update.
  ar_perf_time_stat compression;
  ar_perf_time_stat decompression;
  // Since the archive was allocated.
  ar_stage_times total_times() const;

  uint32_t bottleneck() const { return bottleneck_; }
  int bottleneck_log_level = 6;

  // Updates the bottleneck in ten seconds and then every thirty, and calls `report` each time.
  void start_timer(std::function<void()> report);
  void stop_timer();
  // For `report`: whether pages were read, or written, since the update before.
  bool has_read() const;
  bool has_written() const;

 private:
  ar_stage_times interval_times() const;
  void update_bottleneck();
  void begin_interval(uint32_t ms);

  archive& ar_;
  uint32_t bottleneck_ = AR_BOTTLENECK_UNKNOWN;
  uint64_t interval_start_us_ = 0;
  uint64_t pages_read_before_ = 0;
  uint64_t pages_written_before_ = 0;
  // The intervals before this one.
  ar_perf_time_stat past_writes_;
  ar_perf_time_stat past_reads_;
  ar_perf_time_stat past_compression_;
  ar_perf_time_stat past_decompression_;
  kiv_timer timer_;
};
