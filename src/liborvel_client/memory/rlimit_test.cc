#include "liborvel_client/memory/rlimit.h"

#include "libkiv_io/testing/co_test.h"

namespace {

// A user whose reclaim frees all it holds once it is allowed to.
struct hoarder {
  explicit hoarder(kiv_rlimit_group& group) : user(group, [this] { return start_reclaim(); }) {}
  ~hoarder() {
    kiv_co_event_signal(may_free);
    user.kill();
    user.deaccount(held);
  }

  void take(uint64_t bytes) {
    held += bytes;
    user.account(bytes);
  }
  kiv_co_ref start_reclaim() {
    ++reclaims;
    return spawn([this] {
      kiv_co_event_wait(may_free);
      user.deaccount(std::exchange(held, 0));
      user.reclaim_done();
    });
  }

  kiv_rlimit_user user;
  kiv_co_event may_free;
  uint64_t held = 0;
  int reclaims = 0;
};

CO_TEST(ResourceLimit, WhoeverCrossesTheHalfReclaimsOnceAndAWaiterHasTheLargestReclaim) {
  kiv_rlimit_group group(1000);
  hoarder large(group), small(group), late(group);
  large.take(490);
  small.take(10);
  small.take(10);
  EXPECT_EQ(large.reclaims, 0);
  EXPECT_EQ(small.reclaims, 1);

  std::string served;
  const kiv_co_ref first = spawn([&] { served += late.user.wait_account(600) == 0 ? "1" : "!"; });
  const kiv_co_ref second = spawn([&] { served += late.user.wait_account(1) == 0 ? "2" : "!"; });
  settle();
  EXPECT_EQ(large.reclaims, 1);
  EXPECT_EQ(served, "");
  kiv_co_event_signal(large.may_free);
  kiv_co_join(first);
  kiv_co_join(second);
  EXPECT_EQ(served, "12");
}

CO_TEST(ResourceLimit, ThePauseFollowsTheRateButIsCappedAndCancellable) {
  constexpr uint64_t kLimit = 4'000'000;
  kiv_rlimit_group group(kLimit);
  hoarder writer(group);
  writer.take(3'000'000);
  EXPECT_EQ(group.throttle_pause_ms(100'000), 0);

  // Half way from the throttle level to the limit. A trickle does not count as a rate of release.
  writer.take(500'100);
  writer.user.deaccount(100);
  writer.held -= 100;
  EXPECT_NEAR(group.throttle_pause_ms(100'000), 219, 10);
  writer.user.deaccount(1000);
  writer.held -= 1000;
  EXPECT_EQ(group.throttle_pause_ms(100'000), 10'000);

  const uint64_t start_ms = get_abs_time_ms();
  kiv_co_ctx_set_timeout_(20);
  EXPECT_EQ(writer.user.wait_account(100'000), -KIV_ERR_TIMEOUT);
  EXPECT_LT(get_abs_time_ms() - start_ms, 9000);
}

}  // namespace
