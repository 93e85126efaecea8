#include "libkiv_io/timer.h"

#include <atomic>
#include <thread>

#include "libkiv_io/job.h"
#include "libkiv_io/testing/co_test.h"

namespace {

CO_TEST(Timer, FiresNeverInlineAndOnlyAsLastArmed) {
  std::string fired;
  kiv_timer timers[4];
  for (int i = 0; i < 4; ++i) {
    init_timer(kiv_current_process(), timers[i], [&fired, i] { fired += std::to_string(i); });
    mod_timer(timers[i], 0);
  }
  mod_timer(timers[0], 0);
  mod_timer(timers[1], 3'600'000);
  del_timer_sync(timers[2]);
  EXPECT_EQ(fired, "");
  kiv_co_schedule();
  EXPECT_EQ(fired, "30");
  EXPECT_TRUE(timer_pending(timers[1]));
}

CO_TEST(Timer, CountsFromTheRealClockWhileTheFastOneStandsStill) {
  const std::uint64_t turn = get_abs_time_fast_us();
  usleep(20'000);
  EXPECT_EQ(get_abs_time_fast_us(), turn);
  kiv_co_sleep(10);
  EXPECT_GE(get_abs_time_fast_us(), turn + 30'000);
}

// A callback that queues itself again and takes long enough to be caught running.
struct Restless {
  void run(const std::function<void()>& again) {
    running = true;
    usleep(2000);
    again();
    ++runs;
    running = false;
  }
  void expect_stopped_by(const std::function<void()>& stop) {
    while (runs < 3) std::this_thread::yield();
    stop();
    EXPECT_FALSE(running);
    const int final_runs = runs;
    usleep(20'000);
    EXPECT_EQ(runs, final_runs);
  }

  std::atomic<bool> running = false;
  std::atomic<int> runs = 0;
};

TEST(Timer, AnotherThreadStopsOneThatRearmsItself) {
  RunningProcess process;
  Restless callback;
  kiv_timer timer;
  init_timer(&process, timer, [&] { callback.run([&] { mod_timer(timer, 0); }); });
  mod_timer(timer, 0);
  callback.expect_stopped_by([&] { del_timer_sync(timer); });
}

TEST(Job, AnotherThreadDestroysOneThatWakesItself) {
  RunningProcess process;
  Restless callback;
  auto owner = std::make_unique<kiv_job>();
  kiv_job& job = *owner;
  kiv_job_init(&process, job, [&] { callback.run([&] { kiv_job_wakeup(job); }); });
  kiv_job_wakeup(job);
  callback.expect_stopped_by([&] { owner.reset(); });
}

CO_TEST(Job, RunsOnceHoweverOftenItWasWokenWhileQueued) {
  int runs = 0;
  kiv_job job;
  kiv_job_init(kiv_current_process(), job, [&] { ++runs; });
  kiv_job_wakeup(job);
  std::jthread([&] { kiv_job_wakeup(job); }).join();
  EXPECT_EQ(runs, 0);
  settle();
  EXPECT_EQ(runs, 1);
}

}  // namespace
