#include "libkiv_stats/prometheus.h"

#include "libkiv_io/bug.h"

kiv_prometheus::~kiv_prometheus() { KIV_ASSERT(!context); }

kiv_prometheus* kiv_prometheus_alloc() { return new kiv_prometheus; }

void kiv_prometheus_free(kiv_prometheus* exporter) { delete exporter; }

void kiv_prometheus_stop(kiv_prometheus* exporter) {
  if (exporter == nullptr || !exporter->context) return;
  const kiv_context_ref context = exporter->context;
  kiv_context_cancel(context.get());
  kiv_co_join(exporter->coroutine);
  // Another stop may have come back first, and its caller may have started the next export.
  if (exporter->context.get() != context.get()) return;
  exporter->context.reset();
  exporter->coroutine.reset();
}
