#pragma once

#include <string>

#include "libkiv_stats/text.h"

// One pass over the registry.
inline std::string TextOf(kiv_stats_registry& registry, bool log_mode = false) {
  bufqueue output;
  kiv_stats_serialize_all_ex({.registry = &registry, .output = output, .log_mode = log_mode});
  std::string text(bufqueue_get_size(output), 0);
  bufqueue_get_copy(output, text.data(), text.size());
  return text;
}
