// Chances that the client's own code fails or stalls at chosen points, to exercise its retries.
// Without a generator, which is how every session begins, nothing is drawn and nothing happens.
#pragma once

#include <cstdint>

#include "libkiv_io/random.h"

// Probabilities are per million.
struct msr_injection {
  kiv_rng* fault_rand = nullptr;
  uint32_t fault_abort_conns = 100;

  kiv_rng* lat_rand = nullptr;
  uint32_t lat_conn = 20000;
  uint16_t lat_conn_max_ms = 1000;
};

// Whether a connection is to fail here.
bool msr_want_inject_conn_fault(const msr_injection& injection);

// May stall the opening or closing of a connection, for more than half the longest delay.
void msr_inject_conn_latency(const msr_injection& injection, const char* point);
