#include "libkiv_stats/metric.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "libkiv_io/bug.h"
#include "libkiv_io/checksum.h"
#include "libkiv_io/clock.h"
#include "libkiv_stats/internal/records.h"

namespace {

using kiv::stats::Child;
using kiv::stats::Registered;
using kiv::stats::Type;

Registered* create(kiv_stats_registry* registry, Type type, std::string_view name,
                   std::string_view help, kiv_stats_lvs label_names) {
  auto* metric = new Registered();
  metric->registered = metric;
  metric->type = type;
  metric->name = name;
  metric->help = help;
  metric->label_names.assign(label_names.begin(), label_names.end());
  cd_list_add_tail(&metric->link, &registry->metrics);
  return metric;
}

bool is_child(const kiv_stats_metric& metric) { return metric.registered != &metric; }

bool is_family(const kiv_stats_metric& metric) {
  return !is_child(metric) && metric.registered->is_family();
}

Child& add_child(Registered& family, kiv_stats_lvs lvs, uint64_t hash) {
  Child& child = family.chains[hash % family.chains.size()].emplace_front();
  child.registered = &family;
  child.counts.resize(family.counts.size());
  child.label_values.assign(lvs.begin(), lvs.end());
  child.hash = hash;
  family.children.emplace(hash, &child);
  return child;
}

Child& find_child(Registered& family, kiv_stats_lvs lvs) {
  KIV_ASSERT(lvs.size() == family.label_names.size());
  uint64_t hash = k33_hash("");
  for (const std::string_view value : lvs) hash = k33_hash_next(value, hash);

  const auto [first, last] = family.children.equal_range(hash);
  const auto found = std::find_if(first, last, [lvs](const auto& each) {
    return std::equal(lvs.begin(), lvs.end(), each.second->label_values.begin());
  });
  Child& child = found != last ? *found->second : add_child(family, lvs, hash);
  child.last_use_ms = get_abs_time_fast_ms();
  return child;
}

kiv_stats_metric& resolve(kiv_stats_metric& metric, kiv_stats_lvs lvs) {
  if (is_family(metric)) return find_child(*metric.registered, lvs);
  KIV_ASSERT(lvs.empty());
  return metric;
}

kiv_stats_metric& number_of(kiv_stats_metric& metric, kiv_stats_lvs lvs) {
  KIV_ASSERT(metric.registered->type != Type::histogram);
  return resolve(metric, lvs);
}

void set(kiv_stats_metric& number, double value) {
  number.value = value;
  number.rounding = value * std::numeric_limits<double>::epsilon();
}

kiv_stats_metric& histogram_of(kiv_stats_metric& metric, kiv_stats_lvs lvs) {
  KIV_ASSERT(metric.registered->type == Type::histogram);
  return resolve(metric, lvs);
}

bool is_counter(const kiv_stats_metric& metric) { return metric.registered->type == Type::counter; }

}  // namespace

kiv_stats_metric* kiv_stats_new_counter_v(kiv_stats_registry* registry, std::string_view name,
                                          std::string_view help, kiv_stats_lvs label_names) {
  return create(registry, Type::counter, name, help, label_names);
}

kiv_stats_metric* kiv_stats_new_gauge_v(kiv_stats_registry* registry, std::string_view name,
                                        std::string_view help, kiv_stats_lvs label_names) {
  return create(registry, Type::gauge, name, help, label_names);
}

kiv_stats_metric* kiv_stats_new_hist_v(kiv_stats_registry* registry, std::string_view name,
                                       std::string_view help, std::vector<double> bounds,
                                       kiv_stats_lvs label_names) {
  KIV_ASSERT(!bounds.empty());
  for (int i = 1; i < std::ssize(bounds); ++i) {
    if (!(bounds[i] > bounds[i - 1]))
      kiv_fatal("wrong buckets: %d (%lf) <= %d (%lf)", i, bounds[i], i - 1, bounds[i - 1]);
  }
  Registered* histogram = create(registry, Type::histogram, name, help, label_names);
  histogram->counts.resize(bounds.size() + 1);
  histogram->bounds = std::move(bounds);
  return histogram;
}

std::vector<double> kiv_stats_linear_buckets(int count, double start, double width) {
  KIV_ASSERT(count >= 1 && width > 0);
  std::vector<double> bounds = {start};
  while (std::ssize(bounds) < count) bounds.push_back(bounds.back() + width);
  return bounds;
}

std::vector<double> kiv_stats_exponential_buckets(int count, double start, double factor) {
  KIV_ASSERT(count >= 1 && start > 0 && factor > 1);
  std::vector<double> bounds = {start};
  while (std::ssize(bounds) < count) bounds.push_back(bounds.back() * factor);
  return bounds;
}

kiv_stats_metric* kiv_stats_get_with_lvs(kiv_stats_metric* family, kiv_stats_lvs lvs) {
  if (family == nullptr) return nullptr;
  KIV_ASSERT(is_family(*family));
  Child& child = find_child(*family->registered, lvs);
  child.is_held = true;
  return &child;
}

void kiv_stats_free_metric(kiv_stats_metric* metric) {
  if (metric == nullptr) return;
  if (is_child(*metric)) {
    auto& child = static_cast<Child&>(*metric);
    KIV_ASSERT(child.is_held);
    child.is_held = false;
    child.last_use_ms = get_abs_time_fast_ms();
    return;
  }
  cd_list_del(&metric->registered->link);
  delete metric->registered;
}

// The tests below are written so that a NaN passes them: it is a value like any other.

void kiv_stats_setv_ex(kiv_stats_metric* metric, kiv_stats_lvs lvs, uint32_t flags, double value) {
  if (metric == nullptr) return;
  KIV_ASSERT(!(value < 0));
  kiv_stats_metric& number = number_of(*metric, lvs);
  if ((flags & KIV_STATS_MONOTONIC) && is_counter(*metric)) KIV_ASSERT(!(value < number.value));
  set(number, value);
}

void kiv_stats_addv(kiv_stats_metric* metric, kiv_stats_lvs lvs, double delta) {
  if (metric == nullptr) return;
  if (is_counter(*metric)) KIV_ASSERT(!(delta < 0));
  kiv_stats_metric& number = number_of(*metric, lvs);
  number.rounding += (number.value + std::abs(delta)) * std::numeric_limits<double>::epsilon();
  number.value += delta;
  // 0.3 - 0.1 - 0.1 - 0.1 is a little below 0.
  if (number.value < 0 && -number.value <= number.rounding) number.value = 0;
  KIV_ASSERT(!(number.value < 0));
}

double kiv_stats_getv(kiv_stats_metric* metric, kiv_stats_lvs lvs) {
  return metric != nullptr ? number_of(*metric, lvs).value : 0;
}

void kiv_stats_reset(kiv_stats_metric* metric) {
  if (metric == nullptr) return;
  KIV_ASSERT(metric->registered->type != Type::histogram);
  set(*metric, 0);
  if (!is_family(*metric)) return;
  for (std::list<Child>& chain : metric->registered->chains) {
    for (Child& child : chain) set(child, 0);
  }
}

void kiv_stats_observev(kiv_stats_metric* histogram, kiv_stats_lvs lvs, double value) {
  if (histogram == nullptr) return;
  kiv_stats_metric& target = histogram_of(*histogram, lvs);
  const std::vector<double>& bounds = target.registered->bounds;
  const auto bucket = std::partition_point(bounds.begin(), bounds.end(),
                                           [value](double bound) { return !(value <= bound); });
  ++target.counts[bucket - bounds.begin()];
  target.value += value;
}

void kiv_stats_hist_setv(kiv_stats_metric* histogram, std::span<const uint64_t> counts,
                         kiv_stats_lvs lvs, double sum) {
  if (histogram == nullptr) return;
  kiv_stats_metric& target = histogram_of(*histogram, lvs);
  KIV_ASSERT(counts.size() == target.counts.size());
  std::copy(counts.begin(), counts.end(), target.counts.begin());
  target.value = sum;
}

double kiv_stats_hist_getv(kiv_stats_metric* histogram, std::span<uint64_t> counts,
                           kiv_stats_lvs lvs) {
  if (histogram == nullptr) return 0;
  const kiv_stats_metric& target = histogram_of(*histogram, lvs);
  KIV_ASSERT(counts.size() == target.counts.size());
  std::copy(target.counts.begin(), target.counts.end(), counts.begin());
  return target.value;
}

double* kiv_stats_hist_get_refv(kiv_stats_metric* histogram, std::span<uint64_t>* counts,
                                kiv_stats_lvs lvs) {
  if (histogram == nullptr) return nullptr;
  kiv_stats_metric& target = histogram_of(*histogram, lvs);
  if (is_child(target)) static_cast<Child&>(target).is_held = true;
  *counts = target.counts;
  return &target.value;
}
