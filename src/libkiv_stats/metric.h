// Counters, gauges and histograms.
//
// A metric made with label names is a family: it has one child for each tuple of label values,
// made at its first use. A child serves wherever a plain metric does. It is *held* from
// `kiv_stats_get_with_lvs` until `kiv_stats_free_metric`, and otherwise *released*: a serialisation
// that finds it idle for the registry's collection period writes it once more and frees it.
//
//     auto* requests = kiv_stats_new_counter_v(registry, "requests", "Sent.", {"kind"});
//     kiv_stats_incv(requests, {"read"});
//
// A null metric is accepted everywhere: updates do nothing, and reads give 0 or null. Any other
// misuse is a fatal report: the wrong kind of metric, the wrong number of label values or counts,
// a counter or gauge below 0, a counter that goes down.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "libkiv_stats/registry.h"
#include "platform/export.h"

struct kiv_stats_metric;

// Label names or label values as an argument, such as {"read", code}. They are copied where needed.
struct kiv_stats_lvs : std::span<const std::string_view> {
  using span::span;
  kiv_stats_lvs(std::initializer_list<std::string_view> texts)
      : span(texts.begin(), texts.size()) {}
};

// Making. The metric is the caller's. A counter's samples are named `name` + "_total".

TRELVIK_EXPORT kiv_stats_metric* kiv_stats_new_counter_v(kiv_stats_registry* registry,
                                                         std::string_view name,
                                                         std::string_view help,
                                                         kiv_stats_lvs label_names);
TRELVIK_EXPORT kiv_stats_metric* kiv_stats_new_gauge_v(kiv_stats_registry* registry,
                                                       std::string_view name, std::string_view help,
                                                       kiv_stats_lvs label_names);
// `bounds` are the buckets' upper bounds: at least one, strictly rising. One more bucket takes
// what lies above them all.
TRELVIK_EXPORT kiv_stats_metric* kiv_stats_new_hist_v(kiv_stats_registry* registry,
                                                      std::string_view name, std::string_view help,
                                                      std::vector<double> bounds,
                                                      kiv_stats_lvs label_names);

inline kiv_stats_metric* kiv_stats_new_counter(kiv_stats_registry* registry, std::string_view name,
                                               std::string_view help) {
  return kiv_stats_new_counter_v(registry, name, help, {});
}
inline kiv_stats_metric* kiv_stats_new_gauge(kiv_stats_registry* registry, std::string_view name,
                                             std::string_view help) {
  return kiv_stats_new_gauge_v(registry, name, help, {});
}
inline kiv_stats_metric* kiv_stats_new_hist(kiv_stats_registry* registry, std::string_view name,
                                            std::string_view help, std::vector<double> bounds) {
  return kiv_stats_new_hist_v(registry, name, help, std::move(bounds), {});
}

// `count` bounds from `start` on, each `width` above the last, or `factor` times it.
TRELVIK_EXPORT std::vector<double> kiv_stats_linear_buckets(int count, double start, double width);
TRELVIK_EXPORT std::vector<double> kiv_stats_exponential_buckets(int count, double start,
                                                                 double factor);

// The child for these values, held. Holding is not counted: one release ends it.
TRELVIK_EXPORT kiv_stats_metric* kiv_stats_get_with_lvs(kiv_stats_metric* family,
                                                        kiv_stats_lvs lvs);
// Frees a metric with all its children, or releases a child that is held.
TRELVIK_EXPORT void kiv_stats_free_metric(kiv_stats_metric* metric);

struct kiv_stats_metric_deleter {
  void operator()(kiv_stats_metric* metric) const { kiv_stats_free_metric(metric); }
};
using kiv_stats_metric_ptr = std::unique_ptr<kiv_stats_metric, kiv_stats_metric_deleter>;

// Counters and gauges. Here and below `lvs` choose a family's child, and are empty for all else.

// Flag of `kiv_stats_setv_ex`: without it a counter may be set lower.
inline constexpr uint32_t KIV_STATS_MONOTONIC = 1;

TRELVIK_EXPORT void kiv_stats_setv_ex(kiv_stats_metric* metric, kiv_stats_lvs lvs, uint32_t flags,
                                      double value);
TRELVIK_EXPORT void kiv_stats_addv(kiv_stats_metric* metric, kiv_stats_lvs lvs, double delta);
TRELVIK_EXPORT double kiv_stats_getv(kiv_stats_metric* metric, kiv_stats_lvs lvs);
// Sets the metric, or all its children, to 0. That is no use of a child: an idle one stays idle.
TRELVIK_EXPORT void kiv_stats_reset(kiv_stats_metric* metric);

inline void kiv_stats_setv(kiv_stats_metric* metric, kiv_stats_lvs lvs, double value) {
  kiv_stats_setv_ex(metric, lvs, KIV_STATS_MONOTONIC, value);
}
inline void kiv_stats_incv(kiv_stats_metric* metric, kiv_stats_lvs lvs) {
  kiv_stats_addv(metric, lvs, 1);
}
inline void kiv_stats_set(kiv_stats_metric* metric, double value) {
  kiv_stats_setv(metric, {}, value);
}
inline void kiv_stats_add(kiv_stats_metric* metric, double delta) {
  kiv_stats_addv(metric, {}, delta);
}
inline void kiv_stats_inc(kiv_stats_metric* metric) { kiv_stats_incv(metric, {}); }

// Histograms. `counts` are those of each bucket by itself: one more than there are bounds.

// Counts the value in the first bucket whose bound it does not exceed.
TRELVIK_EXPORT void kiv_stats_observev(kiv_stats_metric* histogram, kiv_stats_lvs lvs,
                                       double value);
TRELVIK_EXPORT void kiv_stats_hist_setv(kiv_stats_metric* histogram,
                                        std::span<const uint64_t> counts, kiv_stats_lvs lvs,
                                        double sum);
// Copies the counts and gives the sum.
TRELVIK_EXPORT double kiv_stats_hist_getv(kiv_stats_metric* histogram, std::span<uint64_t> counts,
                                          kiv_stats_lvs lvs);
// Gives the place of the sum, and that of the counts. A child is held from now on.
TRELVIK_EXPORT double* kiv_stats_hist_get_refv(kiv_stats_metric* histogram,
                                               std::span<uint64_t>* counts, kiv_stats_lvs lvs);

inline void kiv_stats_observe(kiv_stats_metric* histogram, double value) {
  kiv_stats_observev(histogram, {}, value);
}
inline void kiv_stats_hist_set(kiv_stats_metric* histogram, std::span<const uint64_t> counts,
                               double sum) {
  kiv_stats_hist_setv(histogram, counts, {}, sum);
}
