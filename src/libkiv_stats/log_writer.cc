// The log file: one OpenMetrics text that grows by the samples of each period.
#include <unistd.h>

#include "libkiv_io/bug.h"
#include "libkiv_io/local_file.h"
#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "libkiv_stats/internal/export.h"
#include "libkiv_stats/text.h"

namespace {

// A name that is taken belongs to another log, perhaps one of this very millisecond.
kiv_sys_result create_log(const std::string& base, std::string& name, int& descriptor) {
  for (uint64_t time_ms = get_real_time_ms();; ++time_ms) {
    name = kiv_log_format_filename_ts(base, ".openmetrics", getpid(), time_ms);
    const kiv_sys_result result =
        kiv_sync_open(name, KIV_O_WRONLY | KIV_O_CREAT | KIV_O_EXCL, 0600, descriptor);
    if (result.errno_value() != EEXIST) return result;
  }
}

kiv_sys_result write_periods(kiv_co_file& file, kiv_stats_registry& registry, int32_t period_ms) {
  kiv_stats_begin_log(&registry);
  kiv::stats::TextQueue text;
  uint64_t offset = 0;
  while (!kiv_co_ctx_is_canceled()) {
    kiv_stats_serialize_all_timestamp_ex({.registry = &registry, .output = text, .log_mode = true});
    if (const kiv_sys_result result = kiv::stats::write_out(text, file, offset); result.failed())
      return result;
    static_cast<void>(kiv_co_io_wait_cancelable(period_ms));
  }
  bufqueue_put_copy(text, KIV_STATS_END_OF_TEXT.data(), KIV_STATS_END_OF_TEXT.size());
  return kiv::stats::write_out(text, file, offset);
}

void write_log(kiv_co_file_ptr file, kiv_stats_registry& registry, int32_t period_ms) {
  const kiv_sys_result written = write_periods(*file, registry, period_ms);
  const kiv_sys_result closed = kiv_co_file_close(std::move(file));
  if (const kiv_sys_result result = written.failed() ? written : closed; result.failed())
    kiv_log_syserror(KIV_LOG_ERROR, result, "prometheus: log file write failed");
}

}  // namespace

int kiv_prometheus_start_logging(kiv_prometheus* exporter, const std::string& base,
                                 int32_t period_ms) {
  if (exporter == nullptr) return 0;
  KIV_ASSERT(kiv_in_coroutine() && !exporter->context);
  if (period_ms < 1) return -KIV_ERR_INVALID;
  std::string name;
  int descriptor = -1;
  const kiv_sys_result created = kiv_co_filejob([&] { return create_log(base, name, descriptor); });
  if (created.failed()) {
    kiv_log_syserror(KIV_LOG_ERROR, created, "prometheus: failed to create '%s'", name.c_str());
    return created.to_err();
  }
  kiv::stats::launch(*exporter, "prometheus-logging", [exporter, descriptor, period_ms] {
    write_log(kiv_co_file_alloc_regular(descriptor), *exporter, period_ms);
  });
  return 0;
}
