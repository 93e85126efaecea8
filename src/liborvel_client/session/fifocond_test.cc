#include "liborvel_client/session/fifocond.h"

#include <mutex>
#include <string>

#include "libkiv_io/testing/co_test.h"

CO_TEST(FifoCond, ServesWaitersInOrderAndPassesOverThoseWhoGiveUp) {
  kiv_co_mutex mutex;
  kiv_co_fifocond fifocond(mutex);
  int available = 0;
  std::string served;
  const auto want = [&](char name, int amount, kiv_context* context = nullptr) {
    return spawn(
        [&, name, amount] {
          kiv_co_fifocond_waiter waiter(fifocond);
          do {
            if (waiter.wait_cancelable().failed()) return;
          } while (available < amount);
          available -= amount;
          served += name;
        },
        context);
  };
  const auto provide = [&](int amount) {
    {
      const std::lock_guard lock(mutex);
      available += amount;
      kiv_co_fifocond_signal(fifocond);
    }
    settle();
  };
  const kiv_context_ref impatient = kiv_context_alloc(nullptr);
  want('a', 2);
  want('b', 9, impatient.get());
  want('c', 1);
  want('d', 1);
  settle();

  provide(1);
  EXPECT_EQ(served, "");  // Enough for c, but it is not its turn.
  provide(3);
  EXPECT_EQ(served, "a");
  kiv_context_cancel(impatient.get());
  settle();
  EXPECT_EQ(served, "acd");
  EXPECT_TRUE(kiv_co_fifocond_empty(fifocond));
}
