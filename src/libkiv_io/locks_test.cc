#include "libkiv_io/locks.h"

#include <mutex>
#include <shared_mutex>

#include "libkiv_io/testing/co_test.h"

namespace {

CO_TEST(Locks, AMutexPassesToItsFirstWaiterPastOneThatGaveUp) {
  kiv_co_mutex mutex;
  std::string order;
  const kiv_context_ref context = kiv_context_alloc(nullptr);
  mutex.lock();
  spawn([&] { EXPECT_EQ(kiv_co_mutex_lock_cancelable(mutex), KIV_CANCELED); }, context.get());
  for (const char name : {'a', 'b'}) {
    spawn([&, name] {
      std::lock_guard lock(mutex);
      order += name;
    });
  }
  settle();
  kiv_context_cancel(context.get());
  mutex.unlock();
  EXPECT_FALSE(mutex.try_lock());
  settle();
  EXPECT_EQ(order, "ab");
  EXPECT_FALSE(kiv_co_mutex_is_locked(mutex));
}

CO_TEST(Locks, AConditionReturnsHoldingItsMutexAlsoOnFailure) {
  kiv_co_mutex mutex;
  kiv_co_cond condition(mutex);
  const kiv_context_ref context = kiv_context_alloc(nullptr);
  std::vector<int> results;
  for (kiv_context* each : {context.get(), kiv_co_ctx(), kiv_co_ctx(), kiv_co_ctx()}) {
    spawn(
        [&] {
          std::lock_guard lock(mutex);
          results.push_back(kiv_co_cond_wait_cancelable(condition).to_err());
        },
        each);
  }
  settle();
  mutex.lock();
  kiv_context_cancel(context.get());
  kiv_co_cond_signal(condition);
  settle();
  EXPECT_THAT(results, testing::IsEmpty());
  EXPECT_EQ(kiv_co_cond_wait_timeout(condition, 1), KIV_TIMED_OUT);
  EXPECT_THAT(results, testing::ElementsAre(-KIV_ERR_CANCELED, 0));
  kiv_co_cond_broadcast(condition);
  mutex.unlock();
  settle();
  EXPECT_EQ(results.size(), 4u);
}

CO_TEST(Locks, AReaderWaitsBehindAWaitingWriter) {
  kiv_co_rwlock lock;
  std::string order;
  const auto read = [&] {
    std::shared_lock reading(lock);
    order += "r";
    kiv_co_schedule();
    order += ".";
  };
  kiv_co_join(spawn([&] { kiv_co_read_lock(lock); }));  // Left for this coroutine to unlock.
  spawn([&] {
    std::lock_guard writing(lock);
    order += kiv_co_is_write_locked(lock) && !kiv_co_is_read_locked(lock) ? "w" : "?";
  });
  spawn(read);
  spawn(read);
  settle();
  EXPECT_EQ(order, "");
  kiv_co_read_unlock(lock);
  settle();
  EXPECT_EQ(order, "wrr..");
}

}  // namespace
