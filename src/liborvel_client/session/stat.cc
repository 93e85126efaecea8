#include "liborvel_client/session/stat.h"

#include <span>
#include <string_view>
#include <utility>

#include "liborvel_client/session/session.h"

namespace {

using label_list = std::vector<std::string_view>;

constexpr std::string_view kEgressPhases[] = {"submit",    "send",      "ifetch",  "isubmit",
                                              "idispatch", "icomplete", "complete"};
constexpr std::string_view kIngressPhases[] = {"fetch", "submit", "dispatch", "complete"};

constexpr double kBoundsMs[] = {1,     2,     3,     4,     5,     10,     20,     30,
                                40,    50,    100,   200,   300,   400,    500,    1000,
                                2000,  3000,  4000,  5000,  10000, 20000,  30000,  40000,
                                50000, 60000, 70000, 80000, 90000, 100000, 110000, 120000};

label_list with(label_list labels, std::string_view last) {
  labels.push_back(last);
  return labels;
}

kiv_stats_metric* own(msr_stat& set, kiv_stats_metric* family) {
  return set.owned.emplace_back(family).get();
}

msr_stat* msr_stat_alloc(kiv_stats_registry* registry, bool egress, const char* errors_name,
                         const char* errors_help, const char* latency_name,
                         const char* latency_help) {
  const label_list labels = egress ? label_list{"host", "req"} : label_list{"req"};
  auto* set = new msr_stat{.registry = registry};
  set->errors =
      own(*set, kiv_stats_new_counter_v(registry, errors_name, errors_help, with(labels, "err")));
  set->latencies = own(*set, kiv_stats_new_hist_v(registry, latency_name, latency_help,
                                                  {std::begin(kBoundsMs), std::end(kBoundsMs)},
                                                  with(labels, "lat")));
  return set;
}

void msr_ereq_stat_collector(msr_session& session) {
  if (!session.stat || session.bytes_sent + session.bytes_received == 0) return;
  kiv_stats_add(kiv_stats_get_with_lvs(session.stat->sent_bytes, {session.host}),
                std::exchange(session.bytes_sent, 0));
  kiv_stats_add(kiv_stats_get_with_lvs(session.stat->received_bytes, {session.host}),
                std::exchange(session.bytes_received, 0));
}

std::unique_ptr<msr_stat> msr_stat_clone(msr_session& session, const msr_stat* set) {
  if (!set) return nullptr;
  auto clone = std::make_unique<msr_stat>();
  *clone = {set->registry, set->errors, set->latencies, set->sent_bytes, set->received_bytes};
  clone->collector.reset(
      kiv_stats_add_collector(set->registry, [&session] { msr_ereq_stat_collector(session); }));
  return clone;
}

label_list labels_of(const msr_session& session, bool egress, uint16_t fn_id) {
  const char* name = session.fn_name(fn_id);
  return egress ? label_list{session.host, name} : label_list{name};
}

msr_stat::block* get_block(msr_session& session, bool egress, uint16_t fn_id) {
  msr_stat* stat = egress ? session.stat.get() : session.istat.get();
  if (!stat) return nullptr;
  msr_stat::block& block = stat->blocks[fn_id];
  if (!block.latencies.empty()) return &block;
  using phase_list = std::span<const std::string_view>;
  for (const auto phase : egress ? phase_list(kEgressPhases) : phase_list(kIngressPhases)) {
    block.latencies.push_back(
        kiv_stats_get_with_lvs(stat->latencies, with(labels_of(session, egress, fn_id), phase)));
  }
  return &block;
}

void update(msr_session& session, bool egress, uint16_t fn_id, int error) {
  msr_stat::block* block = get_block(session, egress, fn_id);
  if (!block) return;
  if (error < 0 || !kiv_errname(error)) error = KIV_ERR_UNKNOWN;
  kiv_stats_metric*& counter = block->errors[error];
  if (!counter) {
    counter = kiv_stats_get_with_lvs((egress ? session.stat : session.istat)->errors,
                                     with(labels_of(session, egress, fn_id), kiv_errname(error)));
  }
  kiv_stats_inc(counter);
}

}  // namespace

msr_stat* zeph_ereq_stat_alloc(kiv_stats_registry* registry) {
  msr_stat* set = msr_stat_alloc(registry, /*egress=*/true, "orvel_errs",
                                 "zeph protocol v2 egress request errors", "orvel_latency_ms",
                                 "zeph protocol v2 egress request latencies");
  set->sent_bytes = own(*set, kiv_stats_new_counter_v(registry, "orvel_sent_bytes",
                                                      "number of bytes sent to zeph", {"host"}));
  set->received_bytes =
      own(*set, kiv_stats_new_counter_v(registry, "orvel_recv_bytes",
                                        "number of bytes received from zeph", {"host"}));
  return set;
}

msr_stat* zeph_ireq_stat_alloc(kiv_stats_registry* registry) {
  return msr_stat_alloc(registry, /*egress=*/false, "zeph_v2_ireq_errs",
                        "zeph protocol v2 ingress request errors", "zeph_v2_ireq_latency_ms",
                        "zeph protocol v2 ingress request latencies");
}

void msr_stat_free(msr_stat* set) { delete set; }

void msr_session_set_ereq_stat(msr_session& session, const msr_stat* set) {
  msr_ereq_stat_collector(session);
  session.stat = msr_stat_clone(session, set);
}

void msr_stat_reset(msr_session& session) {
  msr_ereq_stat_collector(session);
  if (session.stat) session.stat->blocks.clear();
}

void msr_ereq_stat_update(msr_session& session, uint16_t fn_id, int error) {
  update(session, /*egress=*/true, fn_id, error);
}

void msr_ireq_stat_update(msr_session& session, uint16_t fn_id, int error) {
  update(session, /*egress=*/false, fn_id, error);
}

msr_stat::block* msr_ereq_stat_get(msr_session& session, uint16_t fn_id) {
  return get_block(session, /*egress=*/true, fn_id);
}

msr_stat::block* msr_ireq_stat_get(msr_session& session, uint16_t fn_id) {
  return get_block(session, /*egress=*/false, fn_id);
}

void msr_stat_observe(msr_stat::block* block, std::initializer_list<uint64_t> phases_us) {
  if (!block) return;
  auto histogram = block->latencies.begin();
  for (const uint64_t us : phases_us) kiv_stats_observe(*histogram++, us * 0.001);
}
