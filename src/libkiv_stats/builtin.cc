#include "libkiv_stats/builtin.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/clock.h"
#include "libkiv_io/job.h"
#include "libkiv_io/log.h"
#include "libkiv_io/memory.h"
#include "libkiv_io/timer.h"
#include "libkiv_stats/metric.h"

namespace {

constexpr char kRuntimeVersion[] = "7.16.469";
constexpr size_t kMaxVersions = 16;
constexpr size_t kMaxVersionLabel = 254;

// The allocator's figures are read one by one while other threads change them.
double at_least_zero(int64_t figure) { return static_cast<double>(std::max<int64_t>(figure, 0)); }

kiv_stats_metric* new_build_info(kiv_stats_registry* registry, const char* name, const char* help,
                                 const std::string& version) {
  kiv_stats_metric* family = kiv_stats_new_gauge_v(registry, name, help, {"version"});
  kiv_stats_set(kiv_stats_get_with_lvs(family, {version}), 1);
  return family;
}

// Null without versions.
kiv_stats_metric* new_application_info(kiv_stats_registry* registry) {
  const std::vector<std::string> versions = kiv_log_get_registered_versions();
  if (versions.empty()) return nullptr;
  std::string joined = versions[0];
  for (size_t i = 1; i < std::min(versions.size(), kMaxVersions); ++i) joined += '/' + versions[i];
  return new_build_info(registry, "application_build_info",
                        "A metric with a constant '1' value labeled by application version.",
                        joined.substr(0, kMaxVersionLabel));
}

class ProcessFigures {
 public:
  ProcessFigures(kiv_stats_registry* registry, kiv_process* process)
      : process_(process),
        bytes_(
            kiv_stats_new_gauge(registry, "kiv_process_malloc_bytes", "Total mallocated bytes.")),
        chunks_(
            kiv_stats_new_gauge(registry, "kiv_process_malloc_chunks", "Total mallocated chunks.")),
        coroutines_(kiv_stats_new_gauge_v(registry, "kiv_process_coroutines",
                                          "Amount of coroutines.", {"state"})),
        tasks_(kiv_stats_new_gauge_v(registry, "kiv_process_thrpool_tasks",
                                     "Amount of tasks in task pool.", {"pool"})),
        inactive_(kiv_stats_new_counter(registry, "kiv_process_inactive_seconds",
                                        "Total amount of time KIV process has been inactive.")),
        collector_(kiv_stats_add_collector(registry, [this] { collect(); })) {}

 private:
  static void set_held(const kiv_stats_metric_ptr& family, std::string_view label, size_t count) {
    kiv_stats_set(kiv_stats_get_with_lvs(family.get(), {label}), static_cast<double>(count));
  }

  void collect() {
    const kiv_malloc_totals memory = kiv_malloc_stats();
    kiv_stats_set(bytes_.get(), at_least_zero(memory.bytes));
    kiv_stats_set(chunks_.get(), at_least_zero(memory.chunks));
    const kiv_process_counts counts = kiv_process_get_counts(*process_);
    set_held(coroutines_, "running", counts.running);
    set_held(coroutines_, "pool", counts.idle_stacks);
    set_held(coroutines_, "waiting", counts.waiting);
    set_held(tasks_, "co_io", counts.io_tasks);
    set_held(tasks_, "co_ssl", 0);  // TLS is done on the event loop.
    set_held(tasks_, "co_cpu", counts.cpu_tasks);
  }

  kiv_process* const process_;
  const kiv_stats_metric_ptr bytes_, chunks_, coroutines_, tasks_, inactive_;
  const kiv_stats_collector_ptr collector_;
};

// Sends a job through the event loop's queue ten times a second.
class LatencyProbe {
 public:
  LatencyProbe(kiv_stats_registry* registry, kiv_process* process)
      : latency_(kiv_stats_new_hist(registry, "kiv_process_job_latency_seconds",
                                    "Historgram of kiv_job queueing latency.", bounds())) {
    kiv_job_init(process, job_, [this] { arrive(); });
    init_timer(process, timer_, [this] { send(); });
    mod_timer(timer_, kPeriodMs);
  }

 private:
  static constexpr uint32_t kPeriodMs = 100;

  static std::vector<double> bounds() {
    std::vector<double> seconds = kiv_stats_exponential_buckets(10, 1e-6, 2);
    for (const double bound : kiv_stats_exponential_buckets(10, 1e-3, 2)) seconds.push_back(bound);
    seconds.push_back(1);
    return seconds;
  }

  void send() {
    if (!sent_us_) sent_us_ = get_abs_time_us();
    kiv_job_wakeup(job_);
    mod_timer(timer_, kPeriodMs);
  }

  void arrive() {
    const uint64_t waited_us = get_elapsed_time(get_abs_time_us(), *sent_us_);
    sent_us_.reset();
    kiv_stats_observe(latency_.get(), static_cast<double>(waited_us) * 1e-6);
  }

  // They end from the bottom up: the timer stops, the job leaves the queue, the histogram goes.
  const kiv_stats_metric_ptr latency_;
  std::optional<uint64_t> sent_us_;
  kiv_job job_;
  kiv_timer timer_;
};

class MemoryBySite {
 public:
  explicit MemoryBySite(kiv_stats_registry* registry)
      : bytes_(kiv_stats_new_gauge_v(registry, "kiv_malloc_allocated_bytes",
                                     "Current amount of allocated memory for the item.", {"loc"})),
        allocations_(kiv_stats_new_counter_v(
            registry, "kiv_malloc_alloc_count",
            "Total amount of times memory has been allocated for the item.", {"loc"})),
        frees_(kiv_stats_new_counter_v(registry, "kiv_malloc_free_count",
                                       "Total amount of times memory has been freed for the item.",
                                       {"loc"})),
        collector_(kiv_stats_add_collector(registry, [this] { collect(); })) {}

 private:
  // Several records can name one line, as those of a template do.
  void collect() {
    for (const auto* family : {&bytes_, &allocations_, &frees_}) kiv_stats_reset(family->get());
    kiv_malloc_for_each_item([this](const kiv_malloc_item& site) {
      kiv_stats_addv(bytes_.get(), {site.location}, at_least_zero(site.bytes));
      kiv_stats_addv(allocations_.get(), {site.location}, static_cast<double>(site.allocations));
      kiv_stats_addv(frees_.get(), {site.location}, static_cast<double>(site.frees));
    });
  }

  const kiv_stats_metric_ptr bytes_, allocations_, frees_;
  const kiv_stats_collector_ptr collector_;
};

struct Sets {
  // These two stay for good, and so does the mark that their set was enabled.
  kiv_stats_metric* runtime_info = nullptr;
  kiv_stats_metric* application_info = nullptr;
  std::optional<ProcessFigures> figures;
  std::optional<LatencyProbe> probe;

  bool had_memory_by_site = false;
  std::optional<MemoryBySite> memory_by_site;
};

// Never destroyed: the event loop may still be running when the program exits.
Sets& sets() {
  static Sets& instance = *new Sets;
  return instance;
}

void kiv_stats_disable_builtin() {
  sets().probe.reset();
  sets().figures.reset();
}

void kiv_stats_disable_detailed_malloc() { sets().memory_by_site.reset(); }

}  // namespace

void kiv_stats_enable_builtin_ex(kiv_stats_registry* registry, kiv_process* process) {
  KIV_ASSERT(process != nullptr && sets().runtime_info == nullptr);
  sets().runtime_info =
      new_build_info(registry, "kiv_process_build_info",
                     "A metric with a constant '1' value labeled by KIV version.", kRuntimeVersion);
  sets().application_info = new_application_info(registry);
  sets().figures.emplace(registry, process);
  sets().probe.emplace(registry, process);
  kiv_add_termination_job(*process, kiv_stats_disable_builtin);
}

void kiv_stats_enable_detailed_malloc_ex(kiv_stats_registry* registry, kiv_process* process) {
  KIV_ASSERT(process != nullptr && !std::exchange(sets().had_memory_by_site, true));
  sets().memory_by_site.emplace(registry);
  kiv_add_termination_job(*process, kiv_stats_disable_detailed_malloc);
}
