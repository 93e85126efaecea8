#include "liborvel_client/session/seqwnd.h"

#include "libkiv_io/bug.h"

void msr_seqwnd_init(msr_seqwnd& window, uint8_t size) {
  KIV_ASSERT(size >= 1 && size <= kMsrIngressWindow);
  window.size = size;
  msr_seqwnd_reset(window);
}

int msr_seqwnd_add(msr_seqwnd& window, uint64_t seq) {
  if (seq < window.base) return -KIV_ERR_EXISTS;
  const uint64_t place = seq - window.base;
  if (place >= window.size) return -KIV_ERR_RESOURCE_LIMIT;
  if (window.bits[place]) return -KIV_ERR_EXISTS;
  window.bits.set(place);
  for (; window.bits[0]; window.bits >>= 1) ++window.base;
  if (place == 0) kiv_co_waitqueue_wakeup_all(window.wq);
  return 0;
}

int msr_seqwnd_wait_seq(msr_seqwnd& window, uint64_t seq) {
  while (seq >= window.base + window.size) {
    if (const int error = kiv_co_io_wait_cancelable_wq(window.wq).to_err()) return error;
  }
  return seq < window.base ? -KIV_ERR_EXISTS : 0;
}

void msr_seqwnd_reset(msr_seqwnd& window) {
  KIV_ASSERT(kiv_co_waitqueue_empty(window.wq));
  window.base = 0;
  window.bits.reset();
}
