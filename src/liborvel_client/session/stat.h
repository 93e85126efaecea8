// A session's requests and bytes as metrics (statistics.h). The caller's set owns the families;
// each session works on a clone, which keeps the children that it has looked up.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <memory>
#include <vector>

#include "libkiv_stats/metric.h"
#include "liborvel_client/statistics.h"

struct msr_session;

struct msr_stat {
  // The children for one kind of request.
  struct block {
    std::vector<kiv_stats_metric*> latencies;  // By phase.
    std::map<int, kiv_stats_metric*> errors;
  };

  kiv_stats_registry* registry = nullptr;
  kiv_stats_metric* errors = nullptr;
  kiv_stats_metric* latencies = nullptr;
  kiv_stats_metric* sent_bytes = nullptr;      // In an egress set only.
  kiv_stats_metric* received_bytes = nullptr;  // In an egress set only.
  std::vector<kiv_stats_metric_ptr> owned;     // Empty in a clone.

  // Of a clone.
  std::map<uint16_t, block> blocks;
  kiv_stats_collector_ptr collector;
};

// Makes the session count in `set`, or in none. What it has moved so far goes to the set before.
void msr_session_set_ereq_stat(msr_session& session, const msr_stat* set);

// Call before the host changes.
void msr_stat_reset(msr_session& session);

// Count a request that has ended with `error`, which is 0 or a positive number.
void msr_ereq_stat_update(msr_session& session, uint16_t fn_id, int error);
void msr_ireq_stat_update(msr_session& session, uint16_t fn_id, int error);

// Null if the session has no set for that direction.
msr_stat::block* msr_ereq_stat_get(msr_session& session, uint16_t fn_id);
msr_stat::block* msr_ireq_stat_get(msr_session& session, uint16_t fn_id);

// Observes the microseconds of each phase. Accepts null.
void msr_stat_observe(msr_stat::block* block, std::initializer_list<uint64_t> phases_us);
