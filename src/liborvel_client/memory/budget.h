// The memory that appenders hold, counted across all clients. Event loop only.
//
// Appended bytes are first incoming (admitted, not yet copied), then in u_tx (waiting to be sent),
// then unconfirmed. The first and the last count twice, so that there is room for what follows
// them. Appends are admitted in the order of arrival.
#pragma once

#include <cstdint>

#include "libkiv_io/list.h"
#include "libkiv_io/waits.h"

class kiv_rlimit_group;

struct orvel_mem_counters {
  uint64_t incoming = 0;
  uint64_t u_tx = 0;
  uint64_t unconfirmed = 0;
};

const orvel_mem_counters& orvel_mem_get_counters();

void orvel_mem_set_limit(uint64_t bytes);

// The same budget as a group, for writers that reclaim their memory on request.
kiv_rlimit_group& orvel_get_global_memory_limiter();

// Whether appenders should get rid of what they hold.
bool orvel_mem_is_low();

// How long an appender may wait for a sample to fill: the less memory is free, the shorter.
uint32_t orvel_get_cork_period_ms();

void orvel_mem_u_tx_add(uint64_t bytes);
void orvel_mem_u_tx_sub(uint64_t bytes);
void orvel_mem_unconfirmed_add(uint64_t bytes);
void orvel_mem_unconfirmed_sub(uint64_t bytes);

// An append's place in the queue and, once admitted, its share of the incoming bytes.
class orvel_mem_admission {
 public:
  // `writer` is woken when the append is admitted, which may be at once.
  orvel_mem_admission(uint32_t size, kiv_co_waitqueue& writer);
  ~orvel_mem_admission();

  bool is_admitted() const { return cd_list_empty(&link_); }

  // Admits the waiting appends that fit, up to the first that does not.
  static void wake_u_tx_writers();

 private:
  cd_list link_;
  const uint64_t size_;
  kiv_co_waitqueue& writer_;
};

// Marks an appender as waiting for more data, so that it can be told when memory runs short.
class orvel_corked_appender {
 public:
  explicit orvel_corked_appender(kiv_co_waitqueue& appender);
  ~orvel_corked_appender() { cd_list_del_init(&link_); }

  bool must_flush() const { return cd_list_empty(&link_); }

  // Wakes the one that has been corked longest, if memory is low. What it frees wakes the next.
  static void wake_one_if_low();

 private:
  cd_list link_;
  kiv_co_waitqueue& appender_;
};
