// Ten thousand coroutines lock, wait, time out and cancel at random, against a simple model.

#include <mutex>
#include <shared_mutex>

#include "libkiv_io/locks.h"
#include "libkiv_io/random.h"
#include "libkiv_io/testing/co_test.h"
#include "libkiv_io/waits.h"

namespace {

constexpr int kCoroutines = 10'000;
#ifdef __SANITIZE_THREAD__
constexpr int kAliveAtOnce = 2'500;
#else
constexpr int kAliveAtOnce = kCoroutines;
#endif
constexpr int kStepsEach = 8;
constexpr int kGroupSize = 20;
constexpr int kPermits = 3;

// What must be true of a fair lock: never too many inside, and the waiters get in in order.
struct Room {
  int arrive() { return ++tickets; }
  void enter(int ticket, int capacity) {
    EXPECT_LE(++inside, capacity);
    EXPECT_GT(ticket, std::exchange(last_admitted, ticket));
  }
  void leave() { --inside; }

  int tickets = 0;
  int last_admitted = 0;
  int inside = 0;
};

// Coroutines that share a context.
struct Group {
  kiv_context_ref context = kiv_context_alloc(nullptr);
  bool canceled = false;
};

class Crowd {
 public:
  void run_wave() {
    std::vector<Group> groups(kAliveAtOnce / kGroupSize);
    kiv_co_waitgroup alive(kAliveAtOnce);
    for (int i = 0; i < kAliveAtOnce; ++i) {
      Group& group = groups[i / kGroupSize];
      spawn(
          [&, number = created_++] {
            EXPECT_EQ(started_++, number);
            for (int step = 0; step < kStepsEach; ++step) take_step(group);
            kiv_co_waitgroup_done(alive);
          },
          group.context.get());
    }
    kiv_co_waitgroup_wait(alive);
  }

  void expect_nothing_held_and_everything_seen() {
    EXPECT_FALSE(kiv_co_mutex_is_locked(mutex_) || kiv_co_is_read_locked(rwlock_) ||
                 kiv_co_is_write_locked(rwlock_));
    EXPECT_EQ(semaphore_.count, kPermits);
    EXPECT_TRUE(kiv_co_waitqueue_empty(queue_));
    EXPECT_EQ(started_, kCoroutines);
    EXPECT_THAT((std::vector{succeeded_, timed_out_, canceled_}), testing::Each(testing::Gt(100)));
  }

 private:
  std::uint32_t draw(int highest) { return kiv_rand_range(rng_, 0, highest); }

  void take_step(Group& group) {
    const kiv_co_ctx_scope scope;
    const std::uint32_t ms = draw(20);
    const std::uint64_t due_us = get_abs_time_us() + ms * 1000;
    kiv_co_ctx_set_timeout_(ms);
    const kiv_sys_result result = act(group);
    if (result == KIV_TIMED_OUT) {
      ++timed_out_;
      EXPECT_GE(get_abs_time_us(), due_us);
    } else if (result == KIV_CANCELED) {
      ++canceled_;
      EXPECT_TRUE(group.canceled);
    } else {
      ++succeeded_;
      EXPECT_EQ(result, KIV_OK);
    }
    if (result.failed()) {
      EXPECT_EQ(result, kiv_co_ctx_state());
    }
    EXPECT_EQ(kiv_context_state(group.context.get()), group.canceled ? KIV_CANCELED : KIV_OK);
  }

  kiv_sys_result act(Group& group) {
    switch (draw(5)) {
      case 0:
        return use_mutex();
      case 1:
        return use_semaphore();
      case 2:
        return read();
      case 3:
        return write();
      case 4:
        return use_queue();
      default:
        if (draw(50) != 0) return kiv_co_io_wait_cancelable();
        group.canceled = true;
        kiv_context_cancel(group.context.get());
        return KIV_OK;
    }
  }

  kiv_sys_result use_mutex() {
    const int ticket = mutex_room_.arrive();
    const kiv_sys_result result = kiv_co_mutex_lock_cancelable(mutex_);
    if (result.failed()) return result;
    std::lock_guard lock(mutex_, std::adopt_lock);
    mutex_room_.enter(ticket, 1);
    kiv_co_schedule();
    mutex_room_.leave();
    return result;
  }

  kiv_sys_result use_semaphore() {
    const kiv_sys_result result = kiv_co_sem_get_cancelable(semaphore_);
    if (result.failed()) return result;
    EXPECT_LE(++permits_out_, kPermits);
    kiv_co_schedule();
    --permits_out_;
    kiv_co_sem_put(semaphore_);
    return result;
  }

  kiv_sys_result read() {
    const int writers_ahead = writer_room_.tickets;
    std::shared_lock lock(rwlock_);
    ++readers_;
    kiv_co_schedule();
    EXPECT_EQ(writer_room_.inside, 0);
    EXPECT_EQ(writer_room_.last_admitted, writers_ahead);
    --readers_;
    return KIV_OK;
  }

  kiv_sys_result write() {
    const int ticket = writer_room_.arrive();
    std::lock_guard lock(rwlock_);
    writer_room_.enter(ticket, 1);
    kiv_co_schedule();
    EXPECT_EQ(readers_, 0);
    writer_room_.leave();
    return KIV_OK;
  }

  kiv_sys_result use_queue() {
    if (draw(10) == 0) {
      ++wakeups_;
      kiv_co_waitqueue_wakeup_all(queue_);
    }
    const int before = wakeups_;
    const kiv_sys_result result = kiv_co_io_wait_cancelable_wq(queue_);
    EXPECT_TRUE(result.failed() || wakeups_ > before);
    return result;
  }

  kiv_rng rng_{1};
  int created_ = 0, started_ = 0;
  int succeeded_ = 0, timed_out_ = 0, canceled_ = 0;
  kiv_co_mutex mutex_;
  Room mutex_room_;
  kiv_co_sem semaphore_{kPermits};
  int permits_out_ = 0;
  kiv_co_rwlock rwlock_;
  Room writer_room_;
  int readers_ = 0;
  kiv_co_waitqueue queue_;
  int wakeups_ = 0;
};

CO_TEST(Crowd, BehavesAsTheModelSays) {
  Crowd crowd;
  for (int wave = 0; wave < kCoroutines / kAliveAtOnce; ++wave) crowd.run_wave();
  crowd.expect_nothing_held_and_everything_seen();
}

}  // namespace
