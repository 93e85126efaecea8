#include "libkiv_io/process.h"

#include <pthread.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <ctime>
#include <filesystem>
#include <latch>
#include <optional>
#include <thread>

#include "libkiv_io/local_file.h"
#include "libkiv_io/testing/co_test.h"
#include "libkiv_io/timer.h"
#include "libkiv_io/waits.h"

namespace {

TEST(Process, AThousandThreadsGetTheirOwnResultsAndExceptionsBack) {
  RunningProcess process;
  int calls = 0;  // Not atomic: only the loop touches it.
  const auto visit = [&](int own) {
    const auto inside = [&, own](bool fail) {
      ++calls;
      kiv_co_schedule();
      return on_worker(kiv_pool::cpu,
                       [=] { return fail ? throw own : std::make_unique<int>(own); });
    };
    EXPECT_EQ(*run_in(process, [&] { return inside(false); }), own);
    EXPECT_THAT([&] { run_in(process, [&] { inside(true); }); }, testing::Throws<int>(own));
  };
  for (int batch = 0; batch < 10; ++batch) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 100; ++i) threads.emplace_back(visit, batch * 100 + i);
  }
  EXPECT_EQ(calls, 2000);
}

TEST(Process, NeitherSideOfRunInSpinsThroughALongWait) {
  RunningProcess process;
  const auto in_close_succession = [&] {
    for (int i = 0; i < 200; ++i) run_in(process, [] {});
  };
  const auto processor_ms = [](const auto& wait) {
    const std::clock_t start = std::clock();
    wait();
    return (std::clock() - start) * 1000 / CLOCKS_PER_SEC;
  };
  in_close_succession();
  EXPECT_LT(processor_ms([] { usleep(300'000); }), 30);
  in_close_succession();
  EXPECT_LT(processor_ms([&] { run_in(process, [] { kiv_co_sleep(300); }); }), 30);
}

CO_TEST(Process, APoolGrowsWhileItsThreadsWaitInRunIn) {
  constexpr int kMoreThanAnyPool = 80;
  kiv_co_waitgroup arrived(kMoreThanAnyPool);
  std::vector<kiv_co_ref> all;
  const auto meet_the_others = [&] {
    kiv_co_waitgroup_done(arrived);
    kiv_co_waitgroup_wait(arrived);
    return kiv_co_filejob([] { return kiv_in_evloop() ? 0 : 1; });
  };
  for (int i = 0; i < kMoreThanAnyPool; ++i) {
    all.push_back(kiv_co_create(nullptr, [&] {
      return kiv_co_filejob([&] { return run_in(*kiv_current_process(), meet_the_others); });
    }));
  }
  for (const kiv_co_ref& each : all) EXPECT_EQ(kiv_co_join(each), 1);
}

CO_TEST(Process, HungBlockingCallsHoldUpOnlyThoseOfTheirDisk) {
  int descriptor = -1;
  ASSERT_EQ(kiv_sync_open("/proc/self/status", KIV_O_RDONLY, 0, descriptor), KIV_OK);
  const kiv_co_file_ptr file = kiv_co_file_alloc_regular(descriptor);
  const kiv_disk dead = kiv_disk_of(descriptor), sound = kiv_disk_of(testing::TempDir());
  EXPECT_EQ(dead, kiv_disk_of("/proc/self/no/such/file"));
  EXPECT_NE(dead, sound);
  EXPECT_NE(dead, kiv_disk::none);
  EXPECT_NE(sound, kiv_disk::none);

  std::latch answer(1);
  std::atomic<int> hanging = 0;
  std::vector<kiv_co_ref> calls;
  for (int i = 0; i < 100; ++i) {
    calls.push_back(spawn([&] {
      kiv_co_filejob(dead, [&] {
        ++hanging;
        answer.wait();
      });
    }));
  }
  while (hanging < 16) kiv_co_sleep(1);
  for (const kiv_disk other : {sound, kiv_disk::none}) {
    EXPECT_EQ(kiv_co_filejob(other, [] { return 42; }), 42);
  }
  EXPECT_EQ(on_worker(kiv_pool::cpu, [] { return 42; }), 42);
  EXPECT_LE(hanging, 32);
  EXPECT_GE(kiv_process_get_counts(*kiv_current_process()).io_tasks, 68u);
  answer.count_down();
  for (const kiv_co_ref& call : calls) kiv_co_join(call);
  EXPECT_EQ(hanging, 100);
}

TEST(Process, TerminationRunsItsJobsThenCancelsAndSparesOtherProcesses) {
  RunningProcess other;
  RunningProcess process;
  std::string order;
  kiv_timer timer;
  init_timer(&process, timer, [] {});
  mod_timer(timer, 3'600'000);
  kiv_add_termination_job(
      process, [&] { order += kiv_co_io_wait_cancelable(1) == KIV_TIMED_OUT ? "job " : "? "; });
  run_in(other, [&] {
    run_in(process, [&] {
      spawn([&] {
        EXPECT_EQ(kiv_co_io_wait_cancelable(), KIV_CANCELED);
        EXPECT_TRUE(kiv_co_ctx_is_canceled());
        kiv_co_filejob([&] { run_in(process, [&] { order += "cleanup"; }); });
      });
    });
  });
  kiv_process_terminate(process);
  EXPECT_EQ(kiv_process_wait(process), 0);
  EXPECT_EQ(order, "job cleanup");
  run_in(other, [&] {
    EXPECT_FALSE(timer_pending(timer));
    EXPECT_EQ(kiv_co_io_wait_cancelable(1), KIV_TIMED_OUT);
  });
}

TEST(Process, AShortageOfDescriptorsIsReportedByTheStart) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer needs descriptors to look at an exception";
#endif
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  const int first_free = dup(STDERR_FILENO);
  close(first_free);
  kiv_process process;
  int result = -1;
  for (int free = 0; result != 0 && free < 30; ++free) {
    const rlimit lowered{.rlim_cur = static_cast<rlim_t>(first_free + free),
                         .rlim_max = limit.rlim_max};
    setrlimit(RLIMIT_NOFILE, &lowered);
    result = kiv_process_start(process, "short");
    EXPECT_THAT(result, testing::AnyOf(0, -kiv_errno_to_err(EMFILE)));
  }
  EXPECT_EQ(result, 0);
  setrlimit(RLIMIT_NOFILE, &limit);
}

// While it exists, no thread can be started.
class NoMoreThreads {
 public:
  NoMoreThreads() {
    pthread_getattr_default_np(&usual_);
    pthread_attr_t impossible = usual_;
    pthread_attr_setstacksize(&impossible, std::size_t{1} << 47);
    EXPECT_EQ(pthread_setattr_default_np(&impossible), 0);
  }
  ~NoMoreThreads() { pthread_setattr_default_np(&usual_); }

 private:
  pthread_attr_t usual_;
};

TEST(Process, AShortageOfThreadsIsReportedByTheStartAndLaterWaitedOut) {
  kiv_process process;
  {
    const NoMoreThreads shortage;
    EXPECT_EQ(kiv_process_start(process, "short"), -kiv_errno_to_err(EAGAIN));
  }
  ASSERT_EQ(kiv_process_start(process, "test"), 0);
  std::optional<NoMoreThreads> shortage;
  std::latch begun(1);
  const std::jthread relief([&] {
    begun.wait();
    usleep(200'000);
    shortage.reset();
  });
  shortage.emplace();
  const auto answer = [] { return on_worker(kiv_pool::cpu, [] { return 42; }); };
  EXPECT_EQ(run_in(process, answer), 42);
  // Here the only worker waits for what another one has to do.
  const auto wait_for_another = [&] {
    begun.count_down();
    return run_in(process, answer);
  };
  EXPECT_EQ(run_in(process, [&] { return on_worker(kiv_pool::cpu, wait_for_another); }), 42);
}

TEST(Process, WorkThatFoundNoThreadGetsOneThoughAnotherWorkerWaitsForIt) {
  RunningProcess process;
  std::latch done(1);
  run_in(process, [&] {
    const kiv_co_ref first = spawn([&] { kiv_co_filejob([&] { done.wait(); }); });
    settle();
    std::optional<NoMoreThreads> shortage(std::in_place);
    const kiv_co_ref second = spawn([&] { kiv_co_filejob([&] { done.count_down(); }); });
    settle();
    shortage.reset();
    kiv_co_join(second);
    kiv_co_join(first);
  });
}

// Runs `body` in a child of `fork`.
class Child {
 public:
  explicit Child(const std::function<void()>& body) : pid_(fork()) {
    if (pid_ != 0) return;
    alarm(10);
    body();
    _exit(testing::Test::HasFailure() ? 1 : 0);
  }
  // 0 if it has ended by itself and without a failure.
  int status() const {
    int status = -1;
    waitpid(pid_, &status, 0);
    return status;
  }

 private:
  pid_t pid_;
};

TEST(Process, AChildOfForkLeavesItsParentsProcessAloneAndStartsItsOwn) {
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "the sanitizer allows such a child no threads";
#endif
  const auto use_anew = [](kiv_process& process) {
    ASSERT_EQ(kiv_process_start(process, "anew"), 0);
    run_in(process, [] {
      EXPECT_EQ(on_worker(kiv_pool::cpu, [] { return 42; }), 42);
      kiv_co_sleep(20);
    });
    kiv_process_terminate(process);
    kiv_process_wait(process);
  };
  auto process = std::make_unique<kiv_process>();
  ASSERT_EQ(kiv_process_start(*process, "parent"), 0);
  run_in(*process, [] {});
  EXPECT_EQ(Child([&] { process.reset(); }).status(), 0);
  EXPECT_EQ(Child([&] { use_anew(*process); }).status(), 0);

  kiv_process_terminate(*process);
  kiv_process_wait(*process);
  for (int round = 0; round < 12; ++round) {
    const Child child([&] { use_anew(*process); });
    use_anew(*process);
    EXPECT_EQ(child.status(), 0);
  }
}

std::ptrdiff_t thread_count() {
  return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
}

TEST(Process, AChildOfForkCanStartWhatAnotherThreadWasJustStartingOrEnding) {
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
  GTEST_SKIP() << "the sanitizers allow such a child no threads, or leave its memory locked";
#endif
  kiv_process process;
  const std::jthread other([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      kiv_process_start(process, "parent");
      kiv_process_terminate(process);
      kiv_process_wait(process);
    }
  });
  int status = 0;
  for (int round = 0; round < 20 && status == 0; ++round) {
    status = Child([&] { EXPECT_EQ(kiv_process_start(process, "child"), 0); }).status();
  }
  EXPECT_EQ(status, 0);
}

TEST(Process, AChildOfForkNeverGoesOnWithItsParentsCoroutines) {
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
  GTEST_SKIP() << "the sanitizers allow such a child no threads, or leave its memory locked";
#endif
  RunningProcess process;
  kiv_co_event shared;
  std::atomic<int> returns = 0;
  const auto use_event = [&] {
    const kiv_co_ref own = spawn([&] {
      kiv_co_event_wait(shared);
      ++returns;
    });
    settle();
    kiv_co_event_signal(shared);
    kiv_co_join(own);
    settle();
  };
  const kiv_co_ref parents = run_in(process, [&] {
    const kiv_co_ref waiting = spawn([&] {
      kiv_co_event_wait(shared);
      ++returns;
    });
    settle();
    return waiting;
  });
  const Child child([&] {
    kiv_process anew;
    ASSERT_EQ(kiv_process_start(anew, "anew"), 0);
    run_in(anew, use_event);
    EXPECT_EQ(returns, 1);
  });
  EXPECT_EQ(child.status(), 0);
  run_in(process, use_event);
  EXPECT_EQ(returns, 2);
}

TEST(Process, StartsAndEndsInAnyCarefulOrderAndLeavesNoThread) {
  std::jthread([] {}).join();  // The thread sanitizer starts a thread of its own with the first.
  const std::ptrdiff_t threads_before = thread_count();
  kiv_process process;
  kiv_process_terminate(process);
  EXPECT_EQ(kiv_process_wait(process), 0);
  for (int round = 0; round < 20; ++round) {
    ASSERT_EQ(kiv_process_start(process, "again"), 0);
    EXPECT_EQ(kiv_process_start(process, "twice"), -KIV_ERR_EXISTS);
    std::jthread early_waiter([&] { kiv_process_wait(process); });
    run_in(process, [&] {
      EXPECT_FALSE(kiv_co_ctx_is_canceled());
      EXPECT_EQ(kiv_co_filejob(kiv_current_process), &process);
      if (round % 2 == 0) kiv_process_terminate(process);
    });
    kiv_process_terminate(process);
    EXPECT_EQ(kiv_process_wait(process), 0);
  }
  // A joined thread may stay listed for a moment.
  for (int wait = 0; wait < 5000 && thread_count() > threads_before; ++wait) usleep(1000);
  EXPECT_LE(thread_count(), threads_before);
}

}  // namespace
