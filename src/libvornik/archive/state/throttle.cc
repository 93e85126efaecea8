#include "libvornik/archive/state/throttle.h"

#include <cinttypes>
#include <list>
#include <mutex>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "libkiv_io/per_process.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/engine/writes.h"

namespace {

constexpr uint64_t kQueueLimit = 16 << 20;
constexpr uint64_t kNoLimit = UINT64_MAX;
// The flusher's pause when no archive had anything to hand on.
constexpr uint32_t kIdleFlushPauseMs = 5;

uint64_t memory_limit = kNoLimit;

struct AllArchives {
  ar_open_stats stats;
  std::list<ar_throttle*> writable;  // The next to be flushed comes first.
  uint32_t memory_waiter_count = 0;
  kiv_co_ref flusher;
};

AllArchives& archives() {
  static constinit kiv::PerProcess<AllArchives> instance;
  return instance.get();
}

uint64_t item_bytes() { return ar_global_stats().item_bytes + ar_global_stats().delayed_bytes; }
bool item_limit_hit() { return item_bytes() >= memory_limit / 2; }

}  // namespace

ar_open_stats& ar_global_stats() { return archives().stats; }

ar_throttle::ar_throttle(ar_io& io, ar_transactions& transactions,
                         std::function<void()> flush_items)
    : io_(io), transactions_(transactions), flush_items_(std::move(flush_items)) {
  if (memory_limit != kNoLimit) io_.write.threshold = 1;
}

void ar_throttle::join() { archives().writable.push_back(this); }

void ar_throttle::leave() {
  archives().writable.remove(this);
  kiv_co_waitgroup_wait(being_flushed_);
}

void ar_throttle::join_flusher() { kiv_co_join(archives().flusher); }

void ar_throttle::account(int64_t change) {
  segment_bytes_ += change;
  ar_global_stats().segment_bytes += change;
}

bool ar_throttle::queue_limit_hit() const {
  return segment_bytes_ + ar_io_write_pending_bytes(&io_) >= kQueueLimit + 4 * io_.write.threshold;
}

// Whether the storage has nothing to write. Such an archive may exceed the memory limit by what one
// write adds: others, whose storages have stopped answering, may never make room.
bool ar_throttle::is_idle() const {
  return segment_bytes_ + ar_io_write_pending_bytes(&io_) == ar_io_write_waiting_bytes(&io_);
}

bool ar_throttle::memory_limit_hit() {
  uint64_t queued = item_bytes() + ar_global_stats().segment_bytes + ar_io_write_queue_sz();
  if (queued < memory_limit) return false;
  // Only more writing fills an object, so nobody may wait for these pages to leave.
  for (const ar_throttle* other : archives().writable) {
    queued -= ar_io_write_waiting_bytes(&other->io_);
  }
  return queued != 0 && queued >= memory_limit;
}

// Sets everything in motion that would otherwise wait for more data to come.
void ar_throttle::relieve_memory() {
  for (ar_throttle* other : archives().writable) ar_io_write_kick(&other->io_);
  if (!item_limit_hit() || !kiv_co_is_done(archives().flusher)) return;
  archives().flusher = kiv_co_create(nullptr, flush_items_in_turn);
  kiv_co_set_name(*archives().flusher.get(), "archive flush items coroutine");
}

int ar_throttle::flush_items_in_turn() {
  std::size_t turns_in_vain = 0;
  std::list<ar_throttle*>& writable = archives().writable;
  while (item_bytes() != 0 && item_limit_hit() && !writable.empty()) {
    ar_throttle& next = *writable.front();
    writable.splice(writable.end(), writable, writable.begin());
    const uint64_t before = item_bytes();

    kiv_co_waitgroup_add(next.being_flushed_, 1);
    {
      const std::lock_guard lock(next.transactions_.transaction_lock);
      next.flush_items_();
    }
    next.unthrottle();
    kiv_co_waitgroup_done(next.being_flushed_);

    turns_in_vain = item_bytes() < before ? 0 : turns_in_vain + 1;
    if (turns_in_vain >= writable.size()) kiv_co_sleep(kIdleFlushPauseMs);
  }
  return 0;
}

void ar_throttle::log_queues(const char* what) const {
  kiv_trace("ar#%u: %s write (sg_write_queue=%" PRIu64 "KB, io_write_queue=%" PRIu64 "KB)", io_.id,
            what, segment_bytes_ >> 10, ar_io_write_pending_bytes(&io_) >> 10);
}

int ar_throttle::throttle() {
  // Writers that were woken together share the room. Without this the first would use it up.
  if (!queue_limit_hit()) kiv_co_schedule();
  if (transactions_.write_error() == 0 && queue_limit_hit()) {
    if (kiv_co_waitqueue_empty(writers_)) log_queues("throttle");
    kiv_co_waitqueue_wait(writers_);
  }
  if (transactions_.write_error() == 0 && memory_limit_hit()) {
    relieve_memory();
    if (is_idle()) return 0;
    ++archives().memory_waiter_count;
    kiv_co_waitqueue_wait(memory_waiters_);
    --archives().memory_waiter_count;
  }
  return transactions_.write_error();
}

void ar_throttle::throttle_tree() {
  if (transactions_.write_error() != 0 || ar_io_write_is_starving(&io_)) return;
  if (queue_limit_hit()) kiv_co_waitqueue_wait(tree_writers_);
}

void ar_throttle::unthrottle() {
  if (!queue_limit_hit()) {
    if (!kiv_co_waitqueue_empty(writers_)) log_queues("unthrottle");
    kiv_co_waitqueue_wakeup_all(writers_);
    kiv_co_waitqueue_wakeup_all(tree_writers_);
  } else if (ar_io_write_is_starving(&io_)) {
    kiv_co_waitqueue_wakeup_all(tree_writers_);
  }

  if (archives().memory_waiter_count == 0) return;
  if (memory_limit_hit()) {
    if (is_idle()) kiv_co_waitqueue_wakeup_all(memory_waiters_);
    return relieve_memory();
  }
  for (ar_throttle* other : archives().writable)
    kiv_co_waitqueue_wakeup_all(other->memory_waiters_);
}

void ar_throttle::wake_all() {
  kiv_co_waitqueue_wakeup_all(writers_);
  kiv_co_waitqueue_wakeup_all(tree_writers_);
  kiv_co_waitqueue_wakeup_all(memory_waiters_);
}

void archive_set_global_memory_limit(uint64_t bytes) {
  memory_limit = bytes == kNoLimit ? kNoLimit : bytes / 2;
}

void archive_set_memory_limits(const ar_memory_limits& limits) {
  if (limits.page_cache != kNoLimit) ar_set_global_page_cache_limit(limits.page_cache);
  if (limits.memory != kNoLimit) archive_set_global_memory_limit(limits.memory);
}

void archive_cache_set_invalidate_unused(bool invalidate) {
  ar_get_global_page_cache()->free_unused = invalidate;
}

void archive_stat_dump(int level) {
  const ar_open_stats& stats = ar_global_stats();
  kiv_log(level, "archive stat: opened: archives=%u, items=%u", stats.archives, stats.items);
  kiv_log(level,
          "archive stat: items_write_queue (%" PRIu64 "KB) + sg_delayed_queue (%" PRIu64
          "KB) + sg_write_queue (%" PRIu64 "KB) + io_write_queue (%" PRIu64 "KB) <= limit (%" PRIu64
          "KB)",
          stats.item_bytes >> 10, stats.delayed_bytes >> 10, stats.segment_bytes >> 10,
          ar_io_write_queue_sz() >> 10, memory_limit >> 10);
}
