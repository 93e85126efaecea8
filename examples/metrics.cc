// metrics: counts the lines of its standard input, and lets Prometheus scrape the figures until
// that ends. It first prints the address to scrape.

#include <libkiv_io/log.h>
#include <libkiv_io/process.h>
#include <libkiv_stats/builtin.h>
#include <libkiv_stats/metric.h>
#include <libkiv_stats/prometheus.h>

#include <iostream>
#include <string>

int main() {
  kiv_set_log_handler([](int, std::string_view line) { std::cerr << line << '\n'; });
  kiv_process process;
  if (kiv_process_start(process, "example") != 0) return 1;

  kiv_prometheus exporter;  // It is a registry too.
  const kiv_stats_metric_ptr lines(kiv_stats_new_counter_v(&exporter, "lines", "Lines.", {"kind"}));
  const kiv_stats_metric_ptr length(kiv_stats_new_hist(&exporter, "length", "Bytes.", {10, 80}));

  // Without a port it takes a free one, and tells which.
  kiv_netaddr address = {.family = kiv_netaddr::family_type::ipv4, .address = {127, 0, 0, 1}};
  const int result = run_in(process, [&] {
    kiv_stats_enable_builtin(&exporter);
    return kiv_prometheus_start(&exporter, address);
  });
  if (result != 0) {
    std::cerr << kiv_strerror(result) << '\n';
    return 1;
  }
  std::cout << "http://" << kiv_format_netaddr(address) << "/metrics" << std::endl;

  for (std::string line; std::getline(std::cin, line);) {
    run_in(process, [&] {
      kiv_stats_incv(lines.get(), {line.empty() ? "empty" : "text"});
      kiv_stats_observe(length.get(), line.size());
    });
  }
  run_in(process, [&] { kiv_prometheus_stop(&exporter); });
}
