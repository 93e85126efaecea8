// Exports a few metrics and the built-in ones until its standard input ends:
//
//     metrics_sample scrape | push HOST:PORT | log BASE
//
// It prints one line when it has started: for `scrape`, its address. Its log is standard error.
#include <cmath>
#include <iostream>
#include <limits>
#include <string>
#include <vector>

#include "libkiv_io/log.h"
#include "libkiv_stats/builtin.h"
#include "libkiv_stats/metric.h"
#include "libkiv_stats/prometheus.h"

namespace {

constexpr int kPeriodMs = 100;

int Start(kiv_prometheus& exporter, const std::vector<std::string>& words, kiv_netaddr& address) {
  if (words.at(0) == "scrape") return kiv_prometheus_start(&exporter, address);
  if (words.at(0) == "push")
    return kiv_prometheus_start_push(&exporter, {words.at(1), "sample", kPeriodMs});
  return kiv_prometheus_start_logging(&exporter, words.at(1), kPeriodMs);
}

}  // namespace

int main(int argc, char** argv) {
  kiv_set_log_handler([](int, std::string_view line) { std::cerr << line << std::endl; });
  kiv_process process;
  if (kiv_process_start(process, "sample") != 0) return 1;

  kiv_prometheus exporter;
  const kiv_stats_metric_ptr passes(kiv_stats_new_counter(&exporter, "passes", "Texts so far."));
  const kiv_stats_collector_ptr collector(
      kiv_stats_add_collector(&exporter, [&] { kiv_stats_inc(passes.get()); }));
  const kiv_stats_metric_ptr requests(kiv_stats_new_counter(&exporter, "requests", "Requests."));
  kiv_stats_add(requests.get(), 42);
  const kiv_stats_metric_ptr odd(
      kiv_stats_new_gauge_v(&exporter, "odd", "\"A\"\n\\\xFF", {"text"}));
  kiv_stats_setv(odd.get(), {"a\"b\nc\xFF\\"}, 0.25);
  kiv_stats_setv(odd.get(), {"no number"}, -NAN);
  kiv_stats_setv(odd.get(), {"endless"}, INFINITY);
  const kiv_stats_metric_ptr size(kiv_stats_new_hist_v(&exporter, "size", "", {1, 2, 4}, {"op"}));
  for (const double value : {0.5, 3.0, 3.0, 9.0}) kiv_stats_observev(size.get(), {"put"}, value);
  kiv_stats_enable_builtin_ex(&exporter, &process);
  kiv_stats_enable_detailed_malloc_ex(&exporter, &process);

  kiv_netaddr address = {.family = kiv_netaddr::family_type::ipv4, .address = {127, 0, 0, 1}};
  const int started = run_in(process, [&] {
    return Start(exporter, {argv + 1, argv + argc}, address);
  });
  if (started == 0) {
    std::cout << kiv_format_netaddr(address) << std::endl;
    std::cin.ignore(std::numeric_limits<std::streamsize>::max());
  }
  run_in(process, [&] { kiv_prometheus_stop(&exporter); });
  return started == 0 ? 0 : 1;
}
