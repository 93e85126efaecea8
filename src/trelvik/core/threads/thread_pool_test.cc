#include "trelvik/core/threads/thread_pool.h"

#include <gmock/gmock.h>
#include <sched.h>

#include "trelvik/core/error.h"
#include "trelvik/core/testing/assertion_watcher.h"
#include "trelvik/core/testing/error_codes.h"
#include "trelvik/core/testing/threads.h"
#include "trelvik/core/threads/event.h"
#include "trelvik/core/threads/thread_pool_api.h"

namespace Common {
namespace {

using Priority = ThreadAccessor::Priority;
using Accessors = std::vector<std::unique_ptr<ThreadAccessor>>;

// Tells a reused worker from a new one, whose identity may be that of one that has ended.
uint32_t CountTasksOfThisWorker() {
  thread_local uint32_t tasks = 0;
  return ++tasks;
}

std::unique_ptr<ThreadAccessor> RunToEnd(ThreadPoolImpl& pool, ThreadFunction function,
                                         Priority priority = Priority::Normal) {
  auto task = pool.GetThreadHandle(std::move(function), priority);
  task->Wait();
  return task;
}

TEST(ThreadPool, AccessorFollowsItsTask) {
  ::Event go(true, false);
  const auto task = ThreadPool::CreateThread([&go] { return go.Wait(), 7; }, Priority::Highest);
  EXPECT_FALSE(task->Wait(10));
  EXPECT_EQ(task->GetExitCode(), 0xFFFFFFFF);

  Testing::AssertionWatcher assertions;
  task->Terminate();
  task->SetPriority(Priority::Lowest);
  EXPECT_EQ(assertions.Take().size(), 2);
  EXPECT_EQ(task->GetPriority(), Priority::Highest);

  go.Set();
  EXPECT_TRUE(task->Wait(0xFFFFFFFF));
  EXPECT_EQ(task->GetExitCode(), 7);
}

TEST(ThreadPool, KeepsSixteenWorkersAndReusesTheLastReleasedFirst) {
  ThreadPoolImpl pool;
  Accessors tasks;
  for (int i = 0; i < 17; ++i) tasks.push_back(RunToEnd(pool, CountTasksOfThisWorker));
  const ThreadId last = tasks.back()->GetId();
  for (auto& task : tasks) task.reset();

  std::vector<uint32_t> counts;
  for (auto& task : tasks) {
    task = RunToEnd(pool, CountTasksOfThisWorker);
    counts.push_back(task->GetExitCode());
  }
  std::vector<uint32_t> expected(16, 2);
  expected.push_back(1);
  EXPECT_EQ(counts, expected);
  EXPECT_EQ(tasks.front()->GetId(), last);
}

TEST(ThreadPool, PriorityDoesNotStickToTheWorker) {
  if (sched_getscheduler(0) != SCHED_OTHER) GTEST_SKIP();
  ThreadPoolImpl pool;
  const auto policy = [] { return sched_getscheduler(0); };
  EXPECT_EQ(RunToEnd(pool, policy, Priority::Lowest)->GetExitCode(), SCHED_BATCH);
  EXPECT_EQ(RunToEnd(pool, policy)->GetExitCode(), SCHED_OTHER);
}

TEST(ThreadPool, AccessorsMayBeClosedBeforeTheirTasksEnd) {
  constexpr int kTasks = 8 * 100;
  std::atomic<int> count = 0;
  ::Event all_done(true, false);
  Testing::RunOnThreads(8, [&](int) {
    for (int i = 0; i < kTasks / 8; ++i) {
      ThreadPool::CreateThread([&] {
        if (++count == kTasks) all_done.Set();
        return 0;
      });
    }
  });
  EXPECT_TRUE(all_done.Wait(60'000));
}

TEST(ThreadPool, TaskOutlivesItsPoolAfterAnAssertion) {
  Testing::AssertionWatcher assertions;
  ::Event go(true, false);
  ::Event thread_ended(true, false);
  ThreadPoolImpl().GetThreadHandle(
      [&] {
        thread_local const std::shared_ptr<::Event> at_end(&thread_ended,
                                                           std::mem_fn(&::Event::Set));
        go.Wait();
        return 0;
      },
      Priority::Normal);
  go.Set();
  EXPECT_TRUE(thread_ended.Wait(60'000));
  EXPECT_THAT(assertions.Take(), testing::ElementsAre(testing::HasSubstr("All active threads")));
}

TEST(ThreadPool, NoThreadMeansNoHandle) {
  const Testing::ScopedStackLimit limit(Testing::ScopedStackLimit::kNoThreads);
  if (!limit.IsInForce()) GTEST_SKIP();
  Accessors idle_workers;
  try {
    while (idle_workers.size() <= 16)
      idle_workers.push_back(ThreadPool::CreateThread([] { return 0; }));
    ADD_FAILURE();
  } catch (const Error& error) {
    EXPECT_EQ(error.Code(), kCannotCreateThread);
  }
}

TEST(ThreadPool, PlainFunctionsDriveATask) {
  uint32_t value = 7;
  const ThreadPoolHandle handle = ThreadPoolCreateThread(
      [](void* argument) { return *static_cast<uint32_t*>(argument); }, &value, Priority::Normal);
  uint32_t error_size = 1;
  EXPECT_TRUE(ThreadPoolInfiniteWaitForThreadExit(handle, &error_size));
  EXPECT_EQ(error_size, 0);
  EXPECT_EQ(ThreadPoolGetExitCode(handle, nullptr), 7);
  ThreadPoolCloseThread(handle);
  ThreadPoolCloseThread(nullptr);
}

}  // namespace
}  // namespace Common
