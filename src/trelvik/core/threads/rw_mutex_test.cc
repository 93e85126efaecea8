#include "trelvik/core/threads/rw_mutex.h"

#include <gtest/gtest.h>

#include "trelvik/core/testing/assertion_watcher.h"
#include "trelvik/core/testing/threads.h"

namespace Common {
namespace {

using Testing::BackgroundCall;

TEST(RWMutex, ReadersShareAndPassAWaitingWriter) {
  RWMutex mutex;
  mutex.LockForReading();
  const BackgroundCall writer([&mutex] { const WriteGuard guard(mutex); });
  BackgroundCall([&mutex] { const ReadGuard guard(mutex); }).Join();
  EXPECT_FALSE(writer.HasReturned());
  mutex.UnlockAfterReading();
}

TEST(RWMutex, OnlyReaderMayWriteAndWriterMayDoAnything) {
  RWMutex mutex;
  const ReadGuard reading(mutex);
  mutex.LockForWriting();
  {
    const WriteGuard again(mutex);
    const ReadGuard inside(mutex);
  }
  const BackgroundCall reader([&mutex] { const ReadGuard guard(mutex); });
  EXPECT_FALSE(reader.HasReturned());
  mutex.UnlockAfterWriting();
}

TEST(RWMutex, AnotherThreadMayReleaseAReadLock) {
  Testing::AssertionWatcher assertions;
  RWMutex mutex;
  mutex.LockForReading();
  BackgroundCall([&mutex] {
    mutex.UnlockAfterReading();
    const WriteGuard guard(mutex);
  }).Join();
  EXPECT_TRUE(assertions.Take().empty());
}

TEST(RWMutex, ReleaseWithoutAReaderIsAnAssertionAndChangesNothing) {
  Testing::AssertionWatcher assertions;
  RWMutex mutex;
  mutex.UnlockAfterReading();
  EXPECT_EQ(assertions.Take().size(), 1);

  mutex.LockForReading();
  const BackgroundCall writer([&mutex] { const WriteGuard guard(mutex); });
  EXPECT_FALSE(writer.HasReturned());
  mutex.UnlockAfterReading();
  EXPECT_TRUE(assertions.Take().empty());
}

TEST(RWMutex, ReadersNeverSeeHalfAWrite) {
  RWMutex mutex;
  int left = 0;
  int right = 0;
  Testing::RunOnThreads(8, [&](int) {
    for (int i = 0; i < 5000; ++i) {
      {
        const WriteGuard guard(mutex);
        ++left;
        ++right;
      }
      const ReadGuard guard(mutex);
      ASSERT_EQ(left, right);
    }
  });
  EXPECT_EQ(left, 40'000);
}

}  // namespace
}  // namespace Common
