#include "libvornik/io/murel_metrics.h"

#include <algorithm>
#include <array>
#include <optional>
#include <string>

#include "libkiv_stats/metric.h"
#include "libvornik/io/murel_client.h"
#include "libvornik/murel.h"

namespace {

struct description {
  const char* name;
  const char* help;
};

// Both in the order of the snapshot.
constexpr description kTotals[] = {
    {"vnk_murel_read_bytes", "number of bytes read from the object storage"},
    {"vnk_murel_read_reqs", "number of object storage read requests"},
    {"vnk_murel_write_bytes", "size of new objects created in the object storage"},
    {"vnk_murel_write_reqs", "number of new objects created in the object storage"},
};
constexpr description kHistograms[] = {
    {"vnk_google_read_bytes", "number of bytes read from Google Cloud"},
    {"vnk_google_read_reqs", "number of Google Cloud read requests"},
    {"vnk_google_delete_bytes", "size of objects deleted from Google Cloud"},
    {"vnk_google_delete_reqs", "number of Google Cloud delete requests"},
};
constexpr const char* kStorageClasses[] = {"other", "regional", "nearline", "coldline"};
constexpr int kBounds = 90;
constexpr uint32_t kTypeWithStorageClasses = 5;

// As the client library fills it.
struct snapshot {
  uint64_t counts[std::size(kHistograms)][std::size(kStorageClasses)][kBounds + 1];
  uint64_t totals[std::size(kTotals)];
};
static_assert(sizeof(snapshot) == 11680);

std::optional<snapshot> take_snapshot() {
  snapshot taken = {};
  if (murel().GetMetrics(&taken, sizeof taken) != 0) return std::nullopt;
  return taken;
}

class counters {
 public:
  explicit counters(kiv_stats_registry* registry) {
    for (size_t i = 0; i < totals_.size(); ++i)
      totals_[i].reset(kiv_stats_new_counter(registry, kTotals[i].name, kTotals[i].help));
    errors_.reset(kiv_stats_new_counter_v(registry, "vnk_murel_error_responses",
                                          "number of errors returned from object storage by type",
                                          {"code"}));
    collector_.reset(kiv_stats_add_collector(registry, [this] { collect(); }));
  }

  void count_error(uint32_t status) { kiv_stats_incv(errors_.get(), {std::to_string(status)}); }

 private:
  void collect() {
    const std::optional<snapshot> now = take_snapshot();
    if (!now) return;
    // A counter that went down would be a fatal report, and these figures come from outside.
    for (size_t i = 0; i < totals_.size(); ++i) {
      kiv_stats_metric* total = totals_[i].get();
      kiv_stats_set(total, std::max<double>(now->totals[i], kiv_stats_getv(total, {})));
    }
  }

  std::array<kiv_stats_metric_ptr, std::size(kTotals)> totals_;
  kiv_stats_metric_ptr errors_;
  kiv_stats_collector_ptr collector_;
};

class histograms {
 public:
  explicit histograms(kiv_stats_registry* registry) {
    for (size_t i = 0; i < families_.size(); ++i) {
      families_[i].reset(kiv_stats_new_hist_v(registry, kHistograms[i].name, kHistograms[i].help,
                                              kiv_stats_linear_buckets(kBounds, 1, 1),
                                              {"storage_class"}));
      for (const char* name : kStorageClasses) kiv_stats_get_with_lvs(families_[i].get(), {name});
    }
    collector_.reset(kiv_stats_add_collector(registry, [this] { collect(); }));
  }

 private:
  void collect() {
    const std::optional<snapshot> now = take_snapshot();
    if (!now) return;
    for (size_t i = 0; i < families_.size(); ++i) {
      for (size_t j = 0; j < std::size(kStorageClasses); ++j)
        kiv_stats_hist_setv(families_[i].get(), now->counts[i][j], {kStorageClasses[j]}, 0);
    }
  }

  std::array<kiv_stats_metric_ptr, std::size(kHistograms)> families_;
  kiv_stats_collector_ptr collector_;
};

struct published_metrics {
  kiv_stats_registry* const registry;
  std::optional<counters> of_all;
  std::optional<histograms> by_storage_class;
};

// Not destroyed with the static objects: an exporter may still be running then.
published_metrics* published = nullptr;

}  // namespace

void ar_io_murel_set_stats_registry(kiv_stats_registry* registry) {
  delete published;
  published = registry != nullptr ? new published_metrics{registry} : nullptr;
}

void murel_make_metrics(uint32_t storage_type) {
  if (published == nullptr) return;
  if (!published->of_all) published->of_all.emplace(published->registry);
  if (storage_type == kTypeWithStorageClasses && !published->by_storage_class)
    published->by_storage_class.emplace(published->registry);
}

void murel_count_error_response(uint32_t http_status) {
  if (published != nullptr && published->of_all) published->of_all->count_error(http_status);
}
