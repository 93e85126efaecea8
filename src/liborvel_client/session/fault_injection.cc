#include "liborvel_client/session/fault_injection.h"

#include "libkiv_io/coroutine.h"
#include "libkiv_io/log.h"
#include "liborvel_client/session/session.h"

namespace {

bool happens(kiv_rng* generator, uint32_t per_million) {
  return generator && kiv_rand_range(*generator, 1, 1'000'000) <= per_million;
}

bool injects(const msr_session& session, uint32_t probability, const char* point,
             const char* fault) {
  if (!msr_session_want_inject_fault(session, probability)) return false;
  kiv_ctx_log(session.ctx.get(), KIV_LOG_WARNING, "injected %s(%s) fault", point, fault);
  return true;
}

}  // namespace

kiv_rng* get_rng_for_fault_inj() {
  static kiv_rng generator = [] {
    kiv_rng seeded;
    kiv_srandomdev(seeded);
    return seeded;
  }();
  return &generator;
}

bool msr_session_want_inject_fault(const msr_session& session, uint32_t probability) {
  return happens(session.injection.fault_rand, probability);
}

bool msr_session_want_inject_latency(const msr_session& session, uint32_t probability) {
  return happens(session.injection.lat_rand, probability);
}

void msr_session_inject_fault(msr_session& session, const char* point) {
  if (injects(session, session.injection.fault_abort_conns, point, "abort connections") ||
      injects(session, session.injection.fault_resolve_deadlock, point, "resolve deadlock"))
    msr_session_abort_conns(session);
}

void msr_session_inject_fault_atomic(msr_session& session, const char* point) {
  if (session.closing || !kiv_co_is_done(session.inject_abort_co)) return;
  if (!injects(session, session.injection.fault_abort_conns, point, "abort connections")) return;
  session.inject_abort_co = kiv_co_create(kiv_co_ctx(), [&session] {
    msr_session_abort_conns(session);
    return 0;
  });
}

void msr_conn_inject_fault(msr_conn& conn, const char* point) {
  msr_session& session = *conn.session;
  if (injects(session, session.injection.fault_abort_conns, point, "abort conn"))
    return msr_conn_abort(conn);
  msr_session_inject_fault(session, point);
}

void msr_inject_latency(const msr_session& session, const char* point, uint32_t probability,
                        uint32_t max_ms) {
  if (!msr_session_want_inject_latency(session, probability)) return;
  const uint64_t delay_ms = kiv_rand_range(*session.injection.lat_rand, 1, max_ms);
  if (delay_ms <= max_ms / 2) return;
  kiv_co_log(KIV_LOG_WARNING, "injected %s latency", point);
  kiv_co_sleep(delay_ms);
}

bool msr_want_inject_conn_fault(const msr_session& session) {
  return msr_session_want_inject_fault(session, session.injection.fault_abort_conns);
}

void msr_inject_conn_latency(const msr_session& session, const char* point) {
  msr_inject_latency(session, point, session.injection.lat_conn, session.injection.lat_conn_max_ms);
}
