#include "trelvik/core/threads/event.h"

#include <gtest/gtest.h>

#include <chrono>

#include "trelvik/core/testing/threads.h"

namespace {

using Common::Testing::BackgroundCall;

TEST(Event, AutoResetIsConsumedByOneWait) {
  Event event(/*manual_reset=*/false, /*signalled=*/true);
  event.Set();
  EXPECT_TRUE(event.Wait(0));
  EXPECT_FALSE(event.Wait(0));

  const auto start = std::chrono::steady_clock::now();
  EXPECT_FALSE(event.Wait(20));
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(20));
  event.Set();
  EXPECT_TRUE(event.Wait(0)) << "the waiter that gave up must not take it";
}

TEST(Event, AutoResetReleasesTheOldestWaiterOnly) {
  Event event(false, false);
  BackgroundCall first([&event] { event.Wait(); });
  const BackgroundCall second([&event] { event.Wait(); });
  event.Set();
  EXPECT_FALSE(event.Wait(0)) << "a latecomer must not overtake";
  first.Join();
  EXPECT_FALSE(second.HasReturned());
  event.Set();
}

TEST(Event, ManualResetReleasesAllAndStaysSet) {
  Event event(true, false);
  {
    const BackgroundCall first([&event] { event.Wait(); });
    const BackgroundCall second([&event] { EXPECT_TRUE(event.Wait(600'000)); });
    event.Set();
  }
  EXPECT_TRUE(event.Wait(0));
  EXPECT_TRUE(event.Wait(0));
  event.Reset();
  EXPECT_FALSE(event.Wait(0));
}

TEST(Event, NoSignalIsLostOrDoubledAmongWaitersThatTimeOut) {
  constexpr int kSignals = 500;
  Event signal(false, false);
  Event taken(false, false);
  std::atomic<int> count = 0;
  std::atomic<bool> done = false;
  std::jthread waiters(Common::Testing::RunOnThreads, 6, [&](int) {
    while (!done) {
      if (!signal.Wait(1)) continue;
      ++count;
      taken.Set();
    }
  });
  for (int i = 0; i < kSignals && !HasFailure(); ++i) {
    // Pauses up to the waiters' limit let signals meet waits that are just running out.
    std::this_thread::sleep_for(std::chrono::microseconds(i % 12 * 100));
    signal.Set();
    EXPECT_TRUE(taken.Wait(60'000));
  }
  done = true;
  waiters.join();
  EXPECT_EQ(count, kSignals);
  EXPECT_FALSE(signal.Wait(0));
}

}  // namespace
