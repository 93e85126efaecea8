// Metrics of the program itself, in two sets (docs/metrics.md lists them).
//
// Each set can be enabled once in the program's life: on the event loop, or while nothing else uses
// the registry. It is refreshed by every serialisation, and taken down when `process` is
// terminated.
#pragma once

#include "libkiv_io/process.h"
#include "libkiv_stats/registry.h"
#include "platform/export.h"

// Versions, memory, coroutines, worker tasks, and how long jobs wait for the event loop.
TRELVIK_EXPORT void kiv_stats_enable_builtin_ex(kiv_stats_registry* registry, kiv_process* process);
inline void kiv_stats_enable_builtin(kiv_stats_registry* registry) {
  kiv_stats_enable_builtin_ex(registry, kiv_current_process());
}

// Memory by the place in the code that allocated it.
TRELVIK_EXPORT void kiv_stats_enable_detailed_malloc_ex(kiv_stats_registry* registry,
                                                        kiv_process* process);
inline void kiv_stats_enable_detailed_malloc(kiv_stats_registry* registry) {
  kiv_stats_enable_detailed_malloc_ex(registry, kiv_current_process());
}
