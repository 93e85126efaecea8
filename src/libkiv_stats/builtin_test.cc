#include "libkiv_stats/builtin.h"

#include <latch>
#include <thread>

#include "libkiv_io/log.h"
#include "libkiv_io/timer.h"
#include "libkiv_stats/prometheus.h"
#include "libkiv_stats/testing/http_client.h"
#include "libkiv_stats/testing/text_of.h"

namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

// The sets can be enabled once in a program's life, so each test gets a program of its own.
void InOwnProgram(void (*test)()) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [test] {
    test();
    const testing::TestResult& result =
        *testing::UnitTest::GetInstance()->current_test_info()->result();
    for (int i = 0; i < result.total_part_count(); ++i) std::cerr << result.GetTestPartResult(i);
    std::exit(result.Failed());
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

double ValueIn(const std::string& text, const std::string& sample) {
  return std::stod(text.substr(text.rfind('\n' + sample + ' ')).substr(sample.size() + 2));
}

void ShowsWhatTheProcessIsDoing() {
  kiv_stats_registry registry;
  kiv_log_register_version("a");
  kiv_log_register_version(std::string(300, 'b'));
  kiv_stats_enable_builtin(&registry);
  kiv_stats_enable_detailed_malloc(&registry);
  kiv_stats_set_gc(&registry, 0);
  const std::string before = TextOf(registry);

  bufqueue queue;
  bufqueue_put_copy(queue, std::string(5000, 'x').data(), 5000);
  // Three more tasks than there are workers.
  const size_t workers = std::thread::hardware_concurrency();
  std::latch end(1);
  std::atomic<size_t> begun = 0;
  std::vector<kiv_co_ref> waiters(workers + 3);
  for (kiv_co_ref& waiter : waiters)
    waiter = spawn([&] { on_worker(kiv_pool::cpu, [&] { ++begun, end.wait(); }); });
  spawn([] {});
  while (begun < workers) kiv_co_sleep(1);
  spawn([] {});
  const std::string text = TextOf(registry);
  end.count_down();
  for (const kiv_co_ref& waiter : waiters) kiv_co_join(waiter);

  EXPECT_EQ(ValueIn(text, "kiv_process_build_info{version=\"7.16.469\"}"), 1);
  EXPECT_EQ(ValueIn(text, "application_build_info{version=\"a/" + std::string(252, 'b') + "\"}"),
            1);
  EXPECT_EQ(ValueIn(text, "kiv_process_malloc_bytes") - ValueIn(before, "kiv_process_malloc_bytes"),
            5000);
  EXPECT_EQ(ValueIn(text, "kiv_process_coroutines{state=\"running\"}"), 2);
  EXPECT_EQ(ValueIn(text, "kiv_process_coroutines{state=\"waiting\"}"), workers + 3);
  EXPECT_EQ(ValueIn(text, "kiv_process_coroutines{state=\"pool\"}"), 1);
  EXPECT_EQ(ValueIn(text, "kiv_process_thrpool_tasks{pool=\"co_cpu\"}"), 3);
  EXPECT_EQ(ValueIn(text, "kiv_process_thrpool_tasks{pool=\"co_io\"}"), 0);
  EXPECT_THAT(text, HasSubstr("{le=\"0.000512\"}"));
  EXPECT_THAT(TextOf(registry),
              ContainsRegex("allocated_bytes\\{loc=\"libkiv_io/bufqueue.cc:[0-9]+\"\\} 5000\n"));
  while (ValueIn(TextOf(registry), "kiv_process_job_latency_seconds_count") < 2) kiv_co_sleep(20);
}

TEST(BuiltinDeathTest, ShowsWhatTheProcessIsDoing) {
  InOwnProgram([] {
    RunningProcess process;
    run_in(process, ShowsWhatTheProcessIsDoing);
  });
}

// A turn runs the timers before the coroutines, and the jobs that they queue only in the next. So
// the take-down is brought into the very turn in which the latency timer fires.
void EndWithTheLatencyJobQueued(kiv_process& process, kiv_timer& trigger) {
  init_timer(&process, trigger, [&process] { kiv_process_terminate(process); });
  mod_timer(trigger, 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(150));
}

TEST(BuiltinDeathTest, TheProcessMayEndWhileAScrapeAndTheLatencyJobArePending) {
  InOwnProgram([] {
    RunningProcess process;
    kiv_prometheus* exporter = kiv_prometheus_alloc();
    kiv_timer trigger;
    run_in(process, [&] {
      kiv_stats_enable_builtin(exporter);
      kiv_stats_enable_detailed_malloc(exporter);
      kiv_netaddr address = AnyLoopbackPort();
      ASSERT_EQ(kiv_prometheus_start(exporter, address), 0);
      const kiv_co_file_ptr pending = Send(address, "GET /metrics");
      EXPECT_THAT(ReadToEnd(*Send(address, "GET /metrics HTTP/1.1\r\n\r\n")),
                  AllOf(HasSubstr("latency"), Not(HasSubstr("application_build_info"))));
      EndWithTheLatencyJobQueued(process, trigger);
      EXPECT_EQ(ReadToEnd(*pending), "");
      kiv_prometheus_stop(exporter);
    });
    kiv_process_wait(process);
    EXPECT_THAT(TextOf(*exporter),
                testing::EndsWith("build_info{version=\"7.16.469\"} 1\n# EOF\n"));
    kiv_prometheus_free(exporter);
  });
}

}  // namespace
