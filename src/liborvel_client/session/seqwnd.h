// The ingress window: which of the peer's messages have arrived, so that none is handled twice.
#pragma once

#include <bitset>
#include <cstdint>

#include "libkiv_io/waits.h"

inline constexpr uint8_t kMsrIngressWindow = 128;

struct msr_seqwnd {
  uint8_t size = kMsrIngressWindow;
  uint64_t base = 0;                    // The lowest number that has not arrived.
  std::bitset<kMsrIngressWindow> bits;  // Which of those from there on have.
  kiv_co_waitqueue wq;
};

void msr_seqwnd_init(msr_seqwnd& window, uint8_t size);

// Notes an arrival. -KIV_ERR_EXISTS: the number has arrived before; -KIV_ERR_RESOURCE_LIMIT: it
// lies beyond the window.
int msr_seqwnd_add(msr_seqwnd& window, uint64_t seq);

// Waits, cancellably, until the number is no longer beyond the window; -KIV_ERR_EXISTS if it is
// below it then.
int msr_seqwnd_wait_seq(msr_seqwnd& window, uint64_t seq);

// Nobody may be waiting.
void msr_seqwnd_reset(msr_seqwnd& window);
