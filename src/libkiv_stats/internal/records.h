// What the handles of metrics and collectors stand for.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <list>
#include <string>
#include <unordered_map>
#include <vector>

#include "libkiv_io/list.h"

namespace kiv::stats {
struct Registered;
}

// What a plain metric and a child have in common: a value. A family's own is not used.
struct kiv_stats_metric {
  kiv::stats::Registered* registered;  // Itself, or a child's family.
  double value = 0;                    // Of a histogram: the sum.
  double rounding = 0;                 // By how much additions may have missed the value.
  std::vector<uint64_t> counts;        // Histograms only.
};

struct kiv_stats_collector {
  cd_list link;
  std::function<void()> collect;
};

namespace kiv::stats {

enum class Type { counter, gauge, histogram };

struct Child : kiv_stats_metric {
  std::vector<std::string> label_values;
  uint64_t hash = 0;  // Of the label values.
  uint64_t last_use_ms = 0;
  bool is_held = false;
};

// A plain metric or a family.
struct Registered : kiv_stats_metric {
  bool is_family() const { return !label_names.empty(); }

  cd_list link;
  Type type;
  std::string name;
  std::string help;
  std::vector<double> bounds;
  std::vector<std::string> label_names;
  // By the hash of the label values, newest first. This is their order in the text.
  std::array<std::list<Child>, 16> chains;
  std::unordered_multimap<uint64_t, Child*> children;  // The same ones, by the whole hash.
  bool is_described_in_log = false;
};

}  // namespace kiv::stats
