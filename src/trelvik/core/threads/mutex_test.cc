#include "trelvik/core/threads/mutex.h"

#include <gmock/gmock.h>

#include "trelvik/core/testing/assertion_watcher.h"
#include "trelvik/core/testing/threads.h"
#include "trelvik/core/threads/static_mutex.h"

namespace Common {
namespace {

static_assert(std::is_trivially_destructible_v<StaticMutex>);

template <typename Lock>
class RecursiveLock : public testing::Test {
 protected:
  Lock lock_;
};
using Locks = testing::Types<Mutex, StaticMutex>;
TYPED_TEST_SUITE(RecursiveLock, Locks);

TYPED_TEST(RecursiveLock, IsFreeOnlyAfterTheLastUnlock) {
  TypeParam& lock = this->lock_;
  for (int i = 0; i < 3; ++i) lock.Lock();
  lock.Unlock();
  lock.Unlock();
  const Testing::BackgroundCall other([&lock] { const LockGuard guard(lock); });
  EXPECT_FALSE(other.HasReturned());
  lock.Unlock();
}

TYPED_TEST(RecursiveLock, ExcludesOtherThreads) {
  int count = 0;
  Testing::RunOnThreads(8, [&](int) {
    for (int i = 0; i < 20'000; ++i) {
      const LockGuard guard(this->lock_);
      ++count;
    }
  });
  EXPECT_EQ(count, 160'000);
}

// The thread sanitizer has its own complaint about this.
#ifndef __SANITIZE_THREAD__
TEST(Mutex, UnlockWithoutOwningIsAnAssertion) {
  Testing::AssertionWatcher assertions;
  Mutex().Unlock();
  EXPECT_THAT(assertions.Take(), testing::ElementsAre(testing::HasSubstr("non-owner thread")));
}
#endif

}  // namespace
}  // namespace Common
