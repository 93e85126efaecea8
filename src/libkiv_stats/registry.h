// A registry: the metrics that are written out together, and the collectors that refresh them.
//
// The library takes no locks. A registry and all that is in it belong to the event loop, and
// nothing here or in metric.h and text.h waits.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "libkiv_io/list.h"
#include "platform/export.h"

struct kiv_stats_collector;

inline constexpr int32_t KIV_STATS_DEFAULT_GC_MS = 30 * 60 * 1000;

// It only links its metrics and collectors: their owners free them, before or after its end. Its
// fields are the library's.
struct TRELVIK_EXPORT kiv_stats_registry {
  ~kiv_stats_registry();

  cd_list metrics;
  cd_list collectors;
  int32_t gc_ms = KIV_STATS_DEFAULT_GC_MS;
};

// Unlinks all that is registered, as the destructor does.
TRELVIK_EXPORT void kiv_stats_registry_fini(kiv_stats_registry* registry);
// Makes a registry as it was born.
TRELVIK_EXPORT void kiv_stats_registry_init(kiv_stats_registry* registry);

// How long a released child must have been idle for a serialisation to free it.
inline void kiv_stats_set_gc(kiv_stats_registry* registry, int32_t ms) { registry->gc_ms = ms; }

// Has `collect` called at the start of every serialisation, in the order of adding. It may update
// metrics, and must not wait.
TRELVIK_EXPORT kiv_stats_collector* kiv_stats_add_collector(kiv_stats_registry* registry,
                                                            std::function<void()> collect);
// Frees the collector. Accepts null.
TRELVIK_EXPORT void kiv_stats_remove_collector(kiv_stats_collector* collector);

struct kiv_stats_collector_deleter {
  void operator()(kiv_stats_collector* collector) const { kiv_stats_remove_collector(collector); }
};
using kiv_stats_collector_ptr = std::unique_ptr<kiv_stats_collector, kiv_stats_collector_deleter>;
