#include "trelvik/core/threads/thread.h"

#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <chrono>
#include <csignal>

#include "trelvik/core/testing/assertion_watcher.h"
#include "trelvik/core/testing/threads.h"
#include "trelvik/core/threads/event.h"

namespace Common {
namespace {

using Priority = ThreadAccessor::Priority;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr uint32_t kPatience = 60'000;

bool IsBlocked(int signal) {
  sigset_t mask;
  pthread_sigmask(SIG_SETMASK, nullptr, &mask);
  return sigismember(&mask, signal) == 1;
}

TEST(Thread, TimedWaitLeavesItRunningOrJoinsIt) {
  ::Event go(true, false);
  ThreadId inside = 0;
  Thread thread([&] {
    inside = GetCurrentThreadId();
    go.Wait();
    return 7;
  });
  const ThreadId id = thread.GetId();
  EXPECT_FALSE(thread.Wait(10));
  EXPECT_EQ(thread.GetExitCode(), 0xFFFFFFFF);

  go.Set();
  EXPECT_TRUE(thread.Wait(kPatience));
  EXPECT_EQ(thread.GetExitCode(), 7);
  EXPECT_EQ(inside, id);
  EXPECT_EQ(thread.GetId(), 0);
}

TEST(Thread, GetsTheStackLimitAndOnlyFaultSignals) {
  constexpr size_t kStack = 48 << 20;
  const Testing::ScopedStackLimit limit(kStack + 1);
  if (!limit.IsInForce()) GTEST_SKIP();
  Thread([=] {
    pthread_attr_t attributes;
    size_t size = 0;
    pthread_getattr_np(pthread_self(), &attributes);
    pthread_attr_getstacksize(&attributes, &size);
    pthread_attr_destroy(&attributes);
    EXPECT_EQ(size, kStack);
    EXPECT_TRUE(IsBlocked(SIGINT) && IsBlocked(SIGPIPE) && IsBlocked(SIGUSR1));
    EXPECT_FALSE(IsBlocked(SIGSEGV) || IsBlocked(SIGBUS) || IsBlocked(SIGABRT));
    return 0;
  }).Wait();
  EXPECT_FALSE(IsBlocked(SIGINT));
}

TEST(Thread, ReportsThePriorityAskedFor) {
  ::Event go(true, false);
  Thread thread([&go] { return go.Wait(kPatience); });
  EXPECT_EQ(thread.GetPriority(), Priority::Normal);
  for (const Priority priority : {Priority::Lowest, Priority::Highest, Priority::BelowNormal}) {
    thread.SetPriority(priority);
    thread.SetPriority(Priority{9});
    EXPECT_EQ(thread.GetPriority(), priority);
  }
  go.Set();
  thread.Wait();
}

TEST(Thread, TerminateEndsItFromOutsideOrInside) {
  std::atomic<pid_t> kernel_id = 0;
  Thread sleeper([&kernel_id] {
    kernel_id = gettid();
    // The bare system call is no cancellation point, and the thread sanitizer, which loses track of
    // a thread that is ended inside one of its wrappers, does not wrap it.
    syscall(SYS_ppoll, nullptr, 0, nullptr, nullptr, 0);
    return 1;
  });
  Testing::AwaitAsleep(kernel_id);
  sleeper.Terminate();
  EXPECT_EQ(sleeper.GetId(), 0);
  EXPECT_EQ(sleeper.GetExitCode(), 0xFFFFFFFF);

  ::Event started(false, false);
  Thread quitter([&] {
    started.Wait();
    quitter.Terminate();
    return 1;
  });
  started.Set();
  EXPECT_TRUE(quitter.Wait(kPatience));
  EXPECT_EQ(quitter.GetExitCode(), 0xFFFFFFFF);
}

TEST(Thread, DestroyedWithoutWaitIsAnAssertionAndRunsOn) {
  Testing::AssertionWatcher assertions;
  ::Event go(true, false);
  ::Event done(true, false);
  Thread([&] {
    go.Wait();
    done.Set();
    return 0;
  });
  EXPECT_THAT(assertions.Take(), ElementsAre(HasSubstr("Wait() not called")));
  go.Set();
  EXPECT_TRUE(done.Wait(kPatience));
}

TEST(Thread, ThatCannotBeCreatedNeverEnds) {
  const Testing::ScopedStackLimit limit(Testing::ScopedStackLimit::kNoThreads);
  if (!limit.IsInForce()) GTEST_SKIP();
  Testing::AssertionWatcher assertions;
  {
    Thread thread([] { return 0; });
    EXPECT_EQ(thread.GetId(), 0);
    thread.Wait();
    EXPECT_FALSE(thread.Wait(1));
  }
  EXPECT_THAT(assertions.Take(), ElementsAre(HasSubstr("pthread_create failed")));
}

TEST(Thread, SleepOutlastsSignals) {
  struct sigaction action {};
  action.sa_handler = [](int) {};
  sigaction(SIGALRM, &action, nullptr);
  const itimerval once{.it_value = {.tv_usec = 10'000}};
  setitimer(ITIMER_REAL, &once, nullptr);

  const auto start = std::chrono::steady_clock::now();
  Sleep(100);
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(100));
}

}  // namespace
}  // namespace Common
