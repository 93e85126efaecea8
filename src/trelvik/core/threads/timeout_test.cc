#include "trelvik/core/threads/timeout.h"

#include <gmock/gmock.h>

#include <chrono>
#include <optional>

#include "trelvik/core/error.h"
#include "trelvik/core/testing/threads.h"
#include "trelvik/core/threads/event.h"
#include "trelvik/core/threads/thread.h"
#include "trelvik/core/threads/thread_pool.h"

namespace Common {
namespace {

using Mode = Timeout::Mode;

constexpr uint32_t kPatience = 60'000;
constexpr uint32_t kNever = 3'600'000;

void MustNotFire() { ADD_FAILURE(); }

ThreadId CallbackThread(Mode mode, uint32_t milliseconds = 0) {
  ::Event fired(true, false);
  ThreadId thread = 0;
  const Timeout timeout(
      [&] {
        thread = GetCurrentThreadId();
        fired.Set();
      },
      milliseconds, mode);
  EXPECT_TRUE(fired.Wait(kPatience));
  return thread;
}

class TimeoutInMode : public testing::TestWithParam<Mode> {};
INSTANTIATE_TEST_SUITE_P(, TimeoutInMode, testing::Values(Mode::Synchronous, Mode::Asynchronous));

TEST_P(TimeoutInMode, FiresAfterItsTimeThoughALaterOneIsPending) {
  const Timeout later(MustNotFire, kNever, GetParam());
  const ThreadId monitor = CallbackThread(Mode::Synchronous);
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(CallbackThread(GetParam(), 50) == monitor, GetParam() == Mode::Synchronous);
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(50));
}

TEST_P(TimeoutInMode, DestructionWaitsForTheRunningCallback) {
  ::Event entered(true, false);
  ::Event leave(true, false);
  std::optional<Timeout> timeout;
  timeout.emplace(
      [&] {
        entered.Set();
        leave.Wait();
      },
      0, GetParam());
  entered.Wait();
  const Testing::BackgroundCall destruction([&timeout] { timeout.reset(); });
  EXPECT_FALSE(destruction.HasReturned());
  leave.Set();
}

TEST_P(TimeoutInMode, CallbackMayDestroyItsOwnTimeout) {
  for (int round = 0; round < 100; ++round) {
    ::Event constructed(true, false);
    ::Event destroyed(true, false);
    std::unique_ptr<Timeout> timeout;
    timeout = std::make_unique<Timeout>(
        [&] {
          constructed.Wait();
          timeout.reset();
          destroyed.Set();
        },
        0, GetParam());
    constructed.Set();
    ASSERT_TRUE(destroyed.Wait(kPatience));
  }
}

TEST_P(TimeoutInMode, NeverFiresAfterAStopThatRacesWithItsExpiry) {
  Testing::RunOnThreads(4, [mode = GetParam()](int) {
    for (int round = 0; round < 200; ++round) {
      bool stopped = false;
      Timeout timeout([&stopped] { EXPECT_FALSE(stopped); }, 0, mode);
      std::this_thread::sleep_for(std::chrono::microseconds(round % 10 * 20));
      timeout.Stop();
      stopped = true;
      std::this_thread::yield();
    }
  });
}

TEST(Timeout, DueOnesFireOnceInDeadlineOrderUnlessStopped) {
  // Holds the monitor up until all are due.
  ::Event go(true, false);
  const Timeout blocker([&go] { go.Wait(); }, 0, Mode::Synchronous);
  std::vector<int> order;
  Timeout first([&order] { order.push_back(1); }, 1, Mode::Synchronous);
  Timeout stopped(MustNotFire, 2, Mode::Synchronous);
  const Timeout second([&order] { order.push_back(2); }, 3, Mode::Synchronous);
  Sleep(5);
  stopped.Stop();
  go.Set();
  CallbackThread(Mode::Synchronous);
  first.Stop();
  EXPECT_THAT(order, testing::ElementsAre(1, 2));
}

class TimeoutWithoutThreads : public testing::Test {
 protected:
  // Takes the pool's idle workers and lets it get no more.
  bool ExhaustThreads() {
    if (!limit_.emplace(Testing::ScopedStackLimit::kNoThreads).IsInForce()) return false;
    while (auto task = DefaultThreadPool().GetThreadHandle([] { return 0; }, {})) {
      taken_.push_back(std::move(task));
    }
    return true;
  }

 private:
  std::optional<Testing::ScopedStackLimit> limit_;
  std::vector<std::unique_ptr<ThreadAccessor>> taken_;
};

TEST_F(TimeoutWithoutThreads, AsynchronousCallbackRunsOnTheMonitor) {
  const Timeout keeps_monitor(MustNotFire, kNever, Mode::Synchronous);
  if (!ExhaustThreads()) GTEST_SKIP();
  EXPECT_EQ(CallbackThread(Mode::Asynchronous), CallbackThread(Mode::Synchronous));
}

TEST_F(TimeoutWithoutThreads, MonitorEndsWithTheLastOneAndCannotBeStartedAgain) {
  Timeout(MustNotFire, kNever, Mode::Synchronous).Stop();
  if (!ExhaustThreads()) GTEST_SKIP();
  EXPECT_THROW(Timeout(MustNotFire, 0, Mode::Synchronous), Error);
}

}  // namespace
}  // namespace Common
