#include "liborvel_client/v2/latency.h"

#include <algorithm>

#include "liborvel_client/v2/messages.h"

namespace {

// What each bucket but the last holds at most.
constexpr uint64_t kBoundsUs[] = {1000,  2000,   4000,   7000,   10000,  20000,  40000,
                                  70000, 100000, 200000, 400000, 700000, 1000000};

size_t lat2bucket(uint64_t us) { return std::ranges::lower_bound(kBoundsUs, us) - kBoundsUs; }

size_t group_of(uint16_t fn_id) {
  if (fn_id == orvel_req_pread::kFnId) return 0;
  const bool writes = fn_id == orvel_req_pwrite::kFnId || fn_id == orvel_req_pwrite_zeroes::kFnId ||
                      fn_id == orvel_req_sync::kFnId;
  return writes ? 1 : 2;
}

void observe(orvel_latency_histogram& histogram, uint64_t us) {
  histogram[0] += us;
  ++histogram[1 + lat2bucket(us)];
}

}  // namespace

void orvel_v2req_account_latency(orvel_metrics& metrics, uint16_t fn_id, uint64_t gateway_us,
                                 uint64_t rest_us) {
  observe(metrics.latencies[2 * group_of(fn_id)], gateway_us);
  observe(metrics.latencies[2 * group_of(fn_id) + 1], rest_us);
}
