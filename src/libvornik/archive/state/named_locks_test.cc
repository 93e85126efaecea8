#include "libvornik/archive/state/named_locks.h"

#include <deque>

#include "libkiv_io/testing/co_test.h"

CO_TEST(NamedLocks, AKeyIsHeldByOneAtATimeInTheOrderOfArrival) {
  ar_lock_table table;
  std::string order;
  const auto visit = [&](char who) {
    return spawn([&, who] {
      ar_lock lock(table, "name");
      order += who;
      settle();
      order += who;
    });
  };

  ar_lock first(table, "name");
  const kiv_co_ref visitors[] = {visit('a'), visit('b'), visit('c')};
  settle();
  {
    // Enough other keys to share every chain: none waits, and none lets the visitors in.
    std::deque<ar_lock> others;
    for (uint64_t id = 0; id < 1000; ++id) others.emplace_back(table, id);
  }
  settle();
  EXPECT_EQ(order, "");

  ar_unlock(first);
  for (const kiv_co_ref& visitor : visitors) kiv_co_join(visitor);
  EXPECT_EQ(order, "aabbcc");
}
