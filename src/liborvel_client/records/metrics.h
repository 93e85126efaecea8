// What a client has to report about the caller's operation (report.h).
#pragma once

#include <array>
#include <cstdint>

#include "libkiv_io/waits.h"

// The sum of the microseconds, and how many fell into each of 14 buckets.
using orvel_latency_histogram = std::array<uint64_t, 15>;

// Since the last report that the gateway has taken.
struct orvel_metric_counters {
  uint64_t bytes_read = 0;
  uint64_t bytes_confirmed = 0;
  uint64_t connect_time_us = 0;  // Of the last connection.
  // For reads, writes and all else: the time at the gateway, and the rest.
  std::array<orvel_latency_histogram, 6> latencies{};
};

struct orvel_metrics : orvel_metric_counters {
  bool succeeded = false;
  kiv_co_ref reporter;
  kiv_context_ref reporter_context;
  kiv_co_waitqueue reporter_wq;
};
