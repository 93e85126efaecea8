// The exporter: a registry whose metrics leave the program by scrape, by push or into a log file,
// one way at a time (docs/metrics.md).
//
// Starting gives 0 or a negated runtime error number; starting one that runs is a fatal report.
// What fails later is only logged. All functions accept null and then do nothing.
#pragma once

#include <cstdint>
#include <string>

#include "libkiv_io/coroutine.h"
#include "libkiv_io/netaddr.h"
#include "libkiv_stats/registry.h"
#include "platform/export.h"

// Its fields are the library's. It must be stopped before its end.
struct TRELVIK_EXPORT kiv_prometheus : kiv_stats_registry {
  ~kiv_prometheus();

  kiv_context_ref context;  // From a start until the stop.
  kiv_co_ref coroutine;
};

TRELVIK_EXPORT kiv_prometheus* kiv_prometheus_alloc();
// Leaves the metrics and collectors to their owners.
TRELVIK_EXPORT void kiv_prometheus_free(kiv_prometheus* exporter);

// Answers "GET /metrics HTTP/1.1" at `address`, into which it writes the address that it got: port
// 0 lets the host choose. Event loop only.
TRELVIK_EXPORT int kiv_prometheus_start(kiv_prometheus* exporter, kiv_netaddr& address);

struct kiv_prometheus_push_params {
  std::string address;  // Of the push gateway: "host:port".
  std::string job;      // Letters, digits and any of "$&+-.:=_~".
  int32_t period_ms = 0;
};

// Pushes now and after every period, as an instance with a random name. KIV_ERR_INVALID for wrong
// settings, KIV_ERR_RESOLVE for an address that leads nowhere. In a coroutine.
TRELVIK_EXPORT int kiv_prometheus_start_push(kiv_prometheus* exporter,
                                             const kiv_prometheus_push_params& params);

// Writes the samples, with their time, now and after every period into the new file
// "<base>.<time>.<pid>.openmetrics"; stopping completes it. A failed write ends the log.
// KIV_ERR_INVALID for a period below 1. In a coroutine.
TRELVIK_EXPORT int kiv_prometheus_start_logging(kiv_prometheus* exporter, const std::string& base,
                                                int32_t period_ms);

// Ends the export, if any, without waiting for a peer. It can be started again. In a coroutine.
TRELVIK_EXPORT void kiv_prometheus_stop(kiv_prometheus* exporter);
