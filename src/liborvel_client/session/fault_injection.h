// Chances that the client's own code fails or stalls at chosen points, to exercise its retries.
// Without a generator, which is how every session begins, nothing is drawn and nothing happens.
#pragma once

#include <cstdint>

#include "libkiv_io/random.h"

struct msr_conn;
struct msr_session;

// Probabilities are per million.
struct msr_injection {
  kiv_rng* fault_rand = nullptr;
  uint32_t fault_abort_conns = 100;
  uint32_t fault_resolve_deadlock = 0;
  uint32_t fault_session_reset = 1000;
  uint32_t fault_sock = 10000;  // But this one per thousand million.

  kiv_rng* lat_rand = nullptr;
  uint32_t lat_ireq_co = 1000;
  uint32_t lat_ireq_complete = 1000;
  uint16_t lat_ireq_max_ms = 20;
  uint32_t lat_conn = 20000;
  uint16_t lat_conn_max_ms = 1000;
};

// The generator that all clients share. Event loop only.
kiv_rng* get_rng_for_fault_inj();

bool msr_session_want_inject_fault(const msr_session& session, uint32_t probability);
bool msr_session_want_inject_latency(const msr_session& session, uint32_t probability);

// May abort all connections of the session: now, or when the caller next waits.
void msr_session_inject_fault(msr_session& session, const char* point);
void msr_session_inject_fault_atomic(msr_session& session, const char* point);

// May abort this one, or all.
void msr_conn_inject_fault(msr_conn& conn, const char* point);

// May stall the caller, for more than half of `max_ms`.
void msr_inject_latency(const msr_session& session, const char* point, uint32_t probability,
                        uint32_t max_ms);

// The two with the chances for making and closing connections.
bool msr_want_inject_conn_fault(const msr_session& session);
void msr_inject_conn_latency(const msr_session& session, const char* point);
