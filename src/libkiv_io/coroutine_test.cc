#include "libkiv_io/coroutine.h"

#include <csignal>
#include <cstdlib>
#include <stdexcept>
#include <string>

#include "libkiv_io/testing/co_test.h"

namespace {

CO_TEST(Coroutine, CreateAndWakeOnlyQueueFirstInFirstOut) {
  std::string order;
  std::vector<kiv_co_ref> all;
  for (const char name : {'a', 'b', 'c'}) {
    all.push_back(spawn([&order, name] {
      order += name;
      kiv_co_wait();
      order += name;
    }));
  }
  order += '1';
  kiv_co_schedule();
  kiv_co_wakeup(*all[2]);
  spawn([&] { order += 'd'; });
  kiv_co_wakeup(*all[0]);
  kiv_co_wakeup(*all[1]);
  kiv_co_wakeup(*all[2]);
  order += '2';
  kiv_co_schedule();
  EXPECT_EQ(order, "1abc2cdab");
}

CO_TEST(Coroutine, JoinWorksEarlyLateTwiceAndOnNone) {
  kiv_co_ref worker = kiv_co_create(nullptr, [] {
    kiv_co_wait();
    return -7;
  });
  const kiv_co_ref late = worker;
  const kiv_co_ref early = kiv_co_create(nullptr, [&] { return kiv_co_join(worker); });
  EXPECT_EQ(kiv_co_join_timeout(worker, 1), KIV_TIMED_OUT);
  kiv_co_wakeup(*worker);
  worker.reset();
  EXPECT_EQ(kiv_co_join(early), -7);
  EXPECT_EQ(kiv_co_join(late), -7);
  EXPECT_EQ(kiv_co_join(late), -7);
  EXPECT_EQ(kiv_co_join(nullptr), 0);
}

CO_TEST(Coroutine, WakeupEndsNoOtherWaitAndIsNotRemembered) {
  const kiv_co_ref sleeper = spawn([] {
    const std::uint64_t start = get_abs_time_us();
    kiv_co_sleep(20);
    EXPECT_GE(get_abs_time_us() - start, 20'000u);
    EXPECT_EQ(kiv_co_io_wait(1), KIV_TIMED_OUT);
  });
  kiv_co_wakeup(*sleeper);
  kiv_co_schedule();
  kiv_co_wakeup(*sleeper);
  kiv_co_join(sleeper);
}

CO_TEST(Coroutine, EachKeepsItsOwnExceptionAcrossSwitches) {
  const auto rethrow_after_switch = [](int own) {
    try {
      try {
        throw own;
      } catch (int) {
        kiv_co_schedule();
        throw;
      }
    } catch (int caught) {
      return caught;
    }
  };
  const kiv_co_ref first = kiv_co_create(nullptr, [&] { return rethrow_after_switch(1); });
  const kiv_co_ref second = kiv_co_create(nullptr, [&] { return rethrow_after_switch(2); });
  kiv_co_schedule();
  EXPECT_FALSE(std::current_exception());
  EXPECT_EQ(kiv_co_join(first), 1);
  EXPECT_EQ(kiv_co_join(second), 2);
}

TEST(CoroutineDeathTest, AnEscapingExceptionIsFatalAndNamesTheCoroutine) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto escape = [] {
    const kiv_co_ref thrower = spawn([] { throw std::runtime_error("oops"); });
    kiv_co_set_name(*thrower, "c#%u", 3u);
    kiv_co_join(thrower);
  };
  EXPECT_DEATH(
      {
        RunningProcess process;
        run_in(process, escape);
      },
      "fatal: .*oops \\(in coroutine c#3\\)");
}

// Touches only the far end of each large frame, as a function with a half-used buffer does.
int descend(int frames) {
  volatile char buffer[100 * 1024];
  buffer[0] = 1;
  return (frames > 1 ? descend(frames - 1) : 0) + buffer[0];
}

TEST(CoroutineDeathTest, AnOverflowFaultsAndDoesNotReachTheNextStack) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizers change the frames and the stacks";
#endif
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto overflow = [] {
    for (int i = 0; i < 8; ++i) {
      spawn([i] {
        kiv_co_schedule();  // Until the neighbours have their stacks.
        if (i == 4) std::_Exit(descend(3));
      });
    }
  };
  EXPECT_EXIT(
      {
        RunningProcess process;
        run_in(process, overflow);
      },
      testing::KilledBySignal(SIGSEGV), "");
}

}  // namespace
