// A layer between a socket and TLS that makes single transfers fail, fall short or change a byte.
#pragma once

#include <cstdint>

#include "libkiv_io/file.h"
#include "libkiv_io/log.h"
#include "libkiv_io/random.h"

// Probabilities are per thousand million.
struct kiv_co_file_fault_inj_settings {
  uint32_t eio = 0;
  uint32_t ebusy = 0;
  uint32_t epipe = 0;
  uint32_t econnreset = 0;  // Also of the peer's closing the stream.
  uint32_t partial_io = 0;
  uint32_t corruption = 0;
  kiv_rng* generator = nullptr;
  int log_level = KIV_LOG_DEBUG;
};

// The faults that a network has.
kiv_co_file_fault_inj_settings kiv_co_file_fault_inj_init_sock(kiv_rng* generator,
                                                               uint32_t probability);

// A file that owns `file`. Once reading or writing has failed, it goes on failing.
kiv_co_file_ptr kiv_co_file_add_fault_inj(kiv_co_file_ptr file,
                                          const kiv_co_file_fault_inj_settings& settings);
