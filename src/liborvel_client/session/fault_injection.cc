#include "liborvel_client/session/fault_injection.h"

#include "libkiv_io/coroutine.h"
#include "libkiv_io/log.h"

namespace {

bool happens(kiv_rng* generator, uint32_t per_million) {
  return generator && kiv_rand_range(*generator, 1, 1'000'000) <= per_million;
}

}  // namespace

bool msr_want_inject_conn_fault(const msr_injection& injection) {
  return happens(injection.fault_rand, injection.fault_abort_conns);
}

void msr_inject_conn_latency(const msr_injection& injection, const char* point) {
  if (!happens(injection.lat_rand, injection.lat_conn)) return;
  const uint64_t delay_ms = kiv_rand_range(*injection.lat_rand, 1, injection.lat_conn_max_ms);
  if (delay_ms <= injection.lat_conn_max_ms / 2u) return;
  kiv_co_log(KIV_LOG_WARNING, "injected %s latency", point);
  kiv_co_sleep(delay_ms);
}
