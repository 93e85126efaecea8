#include "liborvel_client/memory/budget.h"

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libkiv_io/per_process.h"
#include "liborvel_client/memory/rlimit.h"

namespace {

constexpr uint64_t kDefaultLimit = uint64_t{1280} << 20;

// A child of `fork` has its parent's limit, and nothing in use.
struct Budget {
  explicit Budget(const Budget* parents)
      : limit(parents ? parents->limit : kDefaultLimit),
        group(parents ? parents->group.limit() : kDefaultLimit) {}

  uint64_t weighted_use() const {
    return counters.u_tx + 2 * (counters.unconfirmed + counters.incoming);
  }
  // Nothing is free while an append waits.
  uint64_t free_bytes() const {
    return cd_list_empty(&waiting_appends) && weighted_use() < limit ? limit - weighted_use() : 0;
  }

  uint64_t limit;
  orvel_mem_counters counters;
  cd_list waiting_appends;
  cd_list corked_appenders;
  kiv_rlimit_group group;
};

Budget& budget() {
  static constinit kiv::PerProcess<Budget> instance;
  return instance.get();
}

void wake_waiting_coroutines() {
  orvel_mem_admission::wake_u_tx_writers();
  orvel_corked_appender::wake_one_if_low();
}

void release(uint64_t& counter, uint64_t bytes) {
  KIV_ASSERT(counter >= bytes);
  counter -= bytes;
  wake_waiting_coroutines();
}

}  // namespace

const orvel_mem_counters& orvel_mem_get_counters() { return budget().counters; }

void orvel_mem_set_limit(uint64_t bytes) {
  budget().limit = bytes;
  wake_waiting_coroutines();
}

kiv_rlimit_group& orvel_get_global_memory_limiter() { return budget().group; }

bool orvel_mem_is_low() { return budget().free_bytes() <= budget().limit / 16; }

uint32_t orvel_get_cork_period_ms() {
  const uint64_t free = budget().free_bytes();
  const uint64_t limit = budget().limit;
  if (free == 0) return 1;
  if (free >= limit / 2) return 20000;
  return free >= limit / 4 ? 2000 : 200;
}

void orvel_mem_u_tx_add(uint64_t bytes) { budget().counters.u_tx += bytes; }
void orvel_mem_u_tx_sub(uint64_t bytes) { release(budget().counters.u_tx, bytes); }
void orvel_mem_unconfirmed_add(uint64_t bytes) { budget().counters.unconfirmed += bytes; }
void orvel_mem_unconfirmed_sub(uint64_t bytes) { release(budget().counters.unconfirmed, bytes); }

orvel_mem_admission::orvel_mem_admission(uint32_t size, kiv_co_waitqueue& writer)
    : size_(size), writer_(writer) {
  cd_list_add_tail(&link_, &budget().waiting_appends);
  wake_waiting_coroutines();
}

orvel_mem_admission::~orvel_mem_admission() {
  if (is_admitted()) budget().counters.incoming -= size_;
  cd_list_del_init(&link_);
  wake_u_tx_writers();
}

void orvel_mem_admission::wake_u_tx_writers() {
  Budget& all = budget();
  for (orvel_mem_admission& append :
       cd_list_items(&all.waiting_appends, &orvel_mem_admission::link_)) {
    const uint64_t weight = 2 * append.size_;
    if (weight > all.limit) {
      kiv_log(KIV_LOG_INFO, "u_tx: update global limit to %ju (last value %ju)", weight, all.limit);
      all.limit = weight;
    }
    if (all.weighted_use() + weight > all.limit) {
      kiv_log(KIV_LOG_WARNING, "u_tx: u_tx size (%ju) is exceed memory limit (%ju)",
              all.weighted_use() + weight, all.limit);
      return;
    }
    all.counters.incoming += append.size_;
    kiv_log(KIV_LOG_TRACE, "u_tx: size %ju, incoming %ju, unconfirmed %ju", all.counters.u_tx,
            all.counters.incoming, all.counters.unconfirmed);
    cd_list_del_init(&append.link_);
    kiv_co_waitqueue_wakeup_all(append.writer_);
  }
}

orvel_corked_appender::orvel_corked_appender(kiv_co_waitqueue& appender) : appender_(appender) {
  cd_list_add_tail(&link_, &budget().corked_appenders);
}

void orvel_corked_appender::wake_one_if_low() {
  orvel_corked_appender* first =
      cd_list_first(&budget().corked_appenders, &orvel_corked_appender::link_);
  if (!first || !orvel_mem_is_low()) return;
  cd_list_del_init(&first->link_);
  kiv_co_waitqueue_wakeup_all(first->appender_);
}
