#include "liborvel_client/memory/budget.h"

#include <sys/wait.h>
#include <unistd.h>

#include <optional>

#include "libkiv_io/testing/co_test.h"
#include "liborvel_client/memory/rlimit.h"
#include "liborvel_client/memory_limit.h"

CO_TEST(MemoryBudget, TheCorkPeriodShrinksWithWhatIsFree) {
  orvel_set_global_mem_limit(1600);
  const struct {
    uint64_t unconfirmed;
    uint32_t period_ms;
    bool low;
  } kCases[] = {
      {400, 20000, false}, {401, 2000, false}, {601, 200, false}, {750, 200, true}, {800, 1, true}};
  for (const auto& each : kCases) {
    orvel_mem_unconfirmed_add(each.unconfirmed);
    EXPECT_EQ(orvel_get_cork_period_ms(), each.period_ms) << each.unconfirmed;
    EXPECT_EQ(orvel_mem_is_low(), each.low) << each.unconfirmed;
    orvel_mem_unconfirmed_sub(each.unconfirmed);
  }
}

CO_TEST(MemoryBudget, AdmitsInOrderAndMovesOnWhenAnAppendGivesUp) {
  orvel_set_global_mem_limit(1000);
  kiv_co_waitqueue writers;
  orvel_mem_u_tx_add(500);
  std::optional<orvel_mem_admission> large(std::in_place, 400, writers);
  std::optional<orvel_mem_admission> small(std::in_place, 10, writers);
  const orvel_mem_admission huge(600, writers);
  EXPECT_FALSE(large->is_admitted() || small->is_admitted());

  large.reset();
  EXPECT_TRUE(small->is_admitted());
  orvel_mem_u_tx_sub(500);
  EXPECT_FALSE(huge.is_admitted());
  small.reset();
  EXPECT_TRUE(huge.is_admitted());  // Under a limit that it has raised.
}

TEST(MemoryBudget, AChildOfForkHasItsParentsLimitAndNothingInUse) {
#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
  GTEST_SKIP() << "the sanitizers allow such a child no threads, or leave its memory locked";
#endif
  const auto fits = [](uint32_t bytes) {
    kiv_co_waitqueue writer;
    return orvel_mem_admission(bytes, writer).is_admitted();
  };
  RunningProcess process;
  run_in(process, [&] {
    orvel_set_global_mem_limit(1000);
    orvel_mem_u_tx_add(1000);
    EXPECT_FALSE(fits(500));
  });
  const pid_t child = fork();
  if (child == 0) {
    alarm(10);
    kiv_process own;
    EXPECT_EQ(kiv_process_start(own, "child"), 0);
    run_in(own, [&] {
      EXPECT_TRUE(fits(500));
      EXPECT_EQ(orvel_get_global_memory_limiter().limit(), 1000u);
      orvel_mem_u_tx_add(1);
      EXPECT_FALSE(fits(500));
    });
    _exit(testing::Test::HasFailure() ? 1 : 0);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
  run_in(process, [] { orvel_mem_u_tx_sub(1000); });
}
