#include "libkiv_stats/registry.h"

#include "libkiv_stats/internal/records.h"

kiv_stats_registry::~kiv_stats_registry() { kiv_stats_registry_fini(this); }

void kiv_stats_registry_fini(kiv_stats_registry* registry) {
  for (cd_list* list : {&registry->metrics, &registry->collectors}) {
    while (!cd_list_empty(list)) cd_list_del_init(list->next);
  }
}

void kiv_stats_registry_init(kiv_stats_registry* registry) {
  kiv_stats_registry_fini(registry);
  registry->gc_ms = KIV_STATS_DEFAULT_GC_MS;
}

kiv_stats_collector* kiv_stats_add_collector(kiv_stats_registry* registry,
                                             std::function<void()> collect) {
  auto* collector = new kiv_stats_collector{.collect = std::move(collect)};
  cd_list_add_tail(&collector->link, &registry->collectors);
  return collector;
}

void kiv_stats_remove_collector(kiv_stats_collector* collector) {
  if (collector == nullptr) return;
  cd_list_del(&collector->link);
  delete collector;
}
