#include "liborvel_client/report.h"

#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v2/admin/operations.h"

namespace {

constexpr uint32_t kPeriodMs = 10 * 60 * 60 * 1000;
constexpr uint32_t kLastReportMs = 30000;

// The ids of a report's entries.
constexpr uint16_t kBegan = 1;
constexpr uint16_t kSucceeded = 2;
constexpr uint16_t kBytesRead = 3;
constexpr uint16_t kBytesConfirmed = 4;
constexpr uint16_t kFirstHistogram = 5;
constexpr uint16_t kConnectTime = 11;

std::vector<orvel_metrics_entry> entries_of(const orvel_metric_counters& counters, bool is_first,
                                            bool is_last) {
  std::vector<orvel_metrics_entry> entries;
  const auto add = [&](uint16_t id, uint64_t value) {
    if (value != 0) entries.push_back({id, {value}});
  };
  add(kBegan, is_first);
  add(kSucceeded, is_last);
  add(kBytesRead, counters.bytes_read);
  add(kBytesConfirmed, counters.bytes_confirmed);
  add(kConnectTime, counters.connect_time_us);
  uint16_t id = kFirstHistogram;
  for (const orvel_latency_histogram& histogram : counters.latencies) {
    if (histogram != orvel_latency_histogram{})
      entries.push_back({id, {histogram.begin(), histogram.end()}});
    ++id;
  }
  return entries;
}

void sub_hist(orvel_latency_histogram& live, const orvel_latency_histogram& reported) {
  for (size_t i = 0; i < live.size(); ++i) live[i] -= reported[i];
}

// What was counted while the report was on its way stays for the next.
void subtract(orvel_metric_counters& live, const orvel_metric_counters& reported) {
  live.bytes_read -= reported.bytes_read;
  live.bytes_confirmed -= reported.bytes_confirmed;
  if (live.connect_time_us == reported.connect_time_us) live.connect_time_us = 0;
  for (size_t i = 0; i < live.latencies.size(); ++i)
    sub_hist(live.latencies[i], reported.latencies[i]);
}

int metrics_co(orvel_client& client, orvel_metric_op op) {
  orvel_metrics& metrics = client.metrics;
  for (bool is_first = true; !kiv_co_ctx_is_canceled();) {
    const bool is_last = metrics.succeeded;
    const orvel_metric_counters counters = metrics;
    const std::vector<orvel_metrics_entry> entries = entries_of(counters, is_first, is_last);
    const int result = entries.empty() ? 0 : orvel_report_metrics(&client, op, entries);
    if (result == 0) {
      is_first = false;
      subtract(metrics, counters);
    }
    if (result == -KIV_ERR_NOT_SUPPORTED || (result == 0 && is_last)) break;
    // A success that has come meanwhile has found nobody to wake.
    if (metrics.succeeded == is_last)
      (void)kiv_co_io_wait_cancelable_wq(metrics.reporter_wq, kPeriodMs);
  }
  return 0;
}

}  // namespace

void orvel_client_operation_begin(orvel_client* client, orvel_metric_op op) {
  orvel_metrics& metrics = client->metrics;
  while (!kiv_co_is_done(metrics.reporter)) {
    kiv_context_cancel(metrics.reporter_context.get());
    kiv_co_join(metrics.reporter);
  }
  metrics.succeeded = false;
  metrics.reporter_context = kiv_context_alloc(client->session.ctx.get());
  kiv_context* context = metrics.reporter_context.get();
  metrics.reporter = kiv_co_create(context, [client, op] { return metrics_co(*client, op); });
  kiv_co_set_name(*metrics.reporter, "%s.metrics_co", kiv_context_id(context));
}

void orvel_client_operation_succeeded(orvel_client* client) {
  orvel_metrics& metrics = client->metrics;
  metrics.succeeded = true;
  kiv_co_waitqueue_wakeup_all(metrics.reporter_wq);
  (void)kiv_co_join_timeout(metrics.reporter, kLastReportMs);
}

int orvel_report_metrics(orvel_client* client, orvel_metric_op op,
                         const std::vector<orvel_metrics_entry>& entries) {
  KIV_ASSERT(!entries.empty());
  if (const int error = orvel_admin_entry(*client, "metrics are not supported by the server"))
    return error;
  return orvel_v2_report_metrics(*client, {op, entries});
}

int orvel_sysinfo(orvel_client* client, const std::string& text) {
  if (const int error = orvel_admin_entry(*client, "sysinfo is not supported by the server"))
    return error;
  return orvel_v2_sysinfo(*client, {text});
}
