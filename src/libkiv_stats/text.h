// A registry as OpenMetrics text (docs/metrics.md).
//
// A pass runs the collectors, appends every metric to the queue in the order of registration, and
// frees the released children that it finds idle.
#pragma once

#include <string>
#include <string_view>

#include "libkiv_io/bufqueue.h"
#include "libkiv_stats/registry.h"
#include "platform/export.h"

// One whole text.
TRELVIK_EXPORT void kiv_stats_serialize_all(kiv_stats_registry* registry, bufqueue& output);
// The same with the present time behind every value.
TRELVIK_EXPORT void kiv_stats_serialize_all_timestamp(kiv_stats_registry* registry,
                                                      bufqueue& output);

struct kiv_stats_pass {
  kiv_stats_registry* registry;
  bufqueue& output;
  std::string value_suffix;
  // The text continues a log: it describes only the metrics that the log has not, and does not end
  // with KIV_STATS_END_OF_TEXT.
  bool log_mode = false;
};

inline constexpr std::string_view KIV_STATS_END_OF_TEXT = "# EOF\n";

// The second puts the present time in the place of the suffix.
TRELVIK_EXPORT void kiv_stats_serialize_all_ex(const kiv_stats_pass& pass);
TRELVIK_EXPORT void kiv_stats_serialize_all_timestamp_ex(kiv_stats_pass pass);

// The next pass in log mode is the first of a new log.
TRELVIK_EXPORT void kiv_stats_begin_log(kiv_stats_registry* registry);
