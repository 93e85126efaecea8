#include "libkiv_io/waits.h"

#include "libkiv_io/locks.h"
#include "libkiv_io/testing/co_test.h"

namespace {

struct Primitive {
  const char* name;
  std::function<kiv_sys_result(std::uint32_t)> timed;
  std::function<kiv_sys_result()> cancelable;  // Not all have one.
  std::function<void()> release;
};

CO_TEST(Waits, TimedOnesIgnoreTheContextAndCancellableOnesObeyIt) {
  kiv_co_waitqueue queue;
  kiv_co_event event;
  kiv_co_waitgroup group(1);
  kiv_co_sem semaphore;
  const kiv_co_ref sleeper = spawn(kiv_co_wait);
  const Primitive primitives[] = {
      {"queue", [&](auto ms) { return kiv_co_io_wait_wq(queue, ms); },
       [&] { return kiv_co_io_wait_cancelable_wq(queue); },
       [&] { kiv_co_waitqueue_wakeup_all(queue); }},
      {"event", [&](auto ms) { return kiv_co_event_wait_timeout(event, ms); },
       [&] { return kiv_co_event_wait_cancelable(event); }, [&] { kiv_co_event_signal(event); }},
      {"group", [&](auto ms) { return kiv_co_waitgroup_wait_timeout(group, ms); }, nullptr,
       [&] { kiv_co_waitgroup_done(group); }},
      {"semaphore", [&](auto ms) { return kiv_co_sem_get_timeout(semaphore, ms); },
       [&] { return kiv_co_sem_get_cancelable(semaphore); }, [&] { kiv_co_sem_put(semaphore); }},
      {"join", [&](auto ms) { return kiv_co_join_timeout(sleeper, ms); }, nullptr,
       [&] { kiv_co_wakeup(*sleeper); }},
  };
  for (const Primitive& primitive : primitives) {
    const kiv_context_ref context = kiv_context_alloc(nullptr);
    const kiv_co_ctx_scope scope(context.get());
    spawn([&] { kiv_context_cancel(context.get()); });
    for (int i = 0; i < 2 && primitive.cancelable; ++i) {
      EXPECT_EQ(primitive.cancelable(), KIV_CANCELED) << primitive.name;
    }
    EXPECT_EQ(primitive.timed(1), KIV_TIMED_OUT) << primitive.name;
    spawn(primitive.release);
    EXPECT_EQ(primitive.timed(KIV_NO_TIMEOUT), KIV_OK) << primitive.name;
  }
  kiv_co_event_wait(event);
  kiv_co_waitgroup_wait(group);
  EXPECT_TRUE(kiv_co_waitqueue_empty(queue));
}

CO_TEST(Waits, AQueueWakesThoseWaitingNowPastOneThatGaveUp) {
  kiv_co_waitqueue queue;
  const kiv_context_ref context = kiv_context_alloc(nullptr);
  std::string order;
  spawn([&] { EXPECT_EQ(kiv_co_io_wait_cancelable_wq(queue), KIV_CANCELED); }, context.get());
  for (const char name : {'a', 'b'}) {
    spawn([&, name] {
      for (int round = 0; round < 2; ++round) {
        kiv_co_waitqueue_wait(queue);
        order += name;
      }
    });
  }
  settle();
  kiv_context_cancel(context.get());
  kiv_co_waitqueue_wakeup_all(queue);
  settle();
  EXPECT_EQ(order, "ab");
  kiv_co_waitqueue_wakeup_all(queue);
  settle();
  EXPECT_EQ(order, "abab");
}

CO_TEST(Waits, ACancellationAfterTheGrantTakesNothingBackAndEndsNoLaterWait) {
  for (const bool waiter_runs_between : {false, true}) {
    kiv_co_sem semaphore;
    const kiv_context_ref context = kiv_context_alloc(nullptr);
    const kiv_co_ref waiter = spawn(
        [&] {
          EXPECT_EQ(kiv_co_sem_get_cancelable(semaphore), KIV_OK);
          kiv_co_sem_get(semaphore);
        },
        context.get());
    settle();
    kiv_co_sem_put(semaphore);
    if (waiter_runs_between) settle();
    kiv_context_cancel(context.get());
    settle();
    EXPECT_FALSE(kiv_co_is_done(waiter));
    kiv_co_sem_put(semaphore);
    kiv_co_join(waiter);
  }
}

CO_TEST(Waits, WhatWasWaitedOnMayGoBeforeTheCancelledWaitersHaveRun) {
  kiv_co_mutex mutex;
  auto queue = std::make_unique<kiv_co_waitqueue>();
  auto condition = std::make_unique<kiv_co_cond>(mutex);
  const kiv_context_ref context = kiv_context_alloc(nullptr);
  spawn([&] { EXPECT_EQ(kiv_co_io_wait_cancelable_wq(*queue), KIV_CANCELED); }, context.get());
  spawn(
      [&] {
        mutex.lock();
        EXPECT_EQ(kiv_co_cond_wait_cancelable(*condition), KIV_CANCELED);
      },
      context.get());
  settle();
  kiv_context_cancel(context.get());
  queue.reset();
  condition.reset();
  settle();
  EXPECT_TRUE(kiv_co_mutex_is_locked(mutex));
}

}  // namespace
