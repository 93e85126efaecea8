#include "libkiv_io/context.h"

#include "libkiv_io/testing/co_test.h"

namespace {

CO_TEST(Context, TheFirstCauseReachesAllDescendantsAndStays) {
  const kiv_context_ref root = kiv_context_alloc(nullptr);
  const kiv_context_ref timed = kiv_context_alloc(root.get());
  const kiv_context_ref below = kiv_context_alloc(kiv_context_alloc(timed.get()).get());
  const kiv_context_ref beside = kiv_context_alloc(root.get());
  const kiv_co_ref first =
      spawn([] { EXPECT_EQ(kiv_co_io_wait_cancelable(), KIV_TIMED_OUT); }, below.get());
  const kiv_co_ref second =
      spawn([] { EXPECT_EQ(kiv_co_io_wait_cancelable(), KIV_CANCELED); }, beside.get());

  kiv_context_set_timeout(*timed, 5);
  kiv_co_join(first);
  EXPECT_EQ(kiv_context_state(root.get()), KIV_OK);
  EXPECT_FALSE(kiv_co_is_done(second));

  kiv_context_cancel(root.get());
  kiv_co_join(second);
  EXPECT_EQ(kiv_context_state(below.get()), KIV_TIMED_OUT);
  EXPECT_EQ(kiv_context_state(kiv_context_alloc(timed.get()).get()), KIV_TIMED_OUT);
  EXPECT_EQ(kiv_context_state(kiv_context_alloc(root.get()).get()), KIV_CANCELED);
}

CO_TEST(Context, ADeadlineOrIdOfTheCoroutineLeavesTheSharedContextAlone) {
  const kiv_context_ref shared = kiv_context_alloc(nullptr, "cl#1");
  kiv_co_set_ctx(shared.get());
  {
    const kiv_co_ctx_scope scope;
    kiv_co_ctx_set_timeout_(1);
    EXPECT_STREQ(kiv_context_id(kiv_co_ctx()), "cl#1");
    kiv_co_ctx_id("rq#%d", 2);
    EXPECT_STREQ(kiv_context_id(kiv_co_ctx()), "rq#2");
    EXPECT_TRUE(kiv_context_is_under(kiv_co_ctx(), shared.get()));
    EXPECT_FALSE(kiv_context_is_under(shared.get(), kiv_co_ctx()));
    EXPECT_EQ(kiv_co_io_wait_cancelable(), KIV_TIMED_OUT);
  }
  EXPECT_EQ(kiv_co_ctx(), shared.get());
  EXPECT_EQ(run_in(*kiv_current_process(), kiv_co_ctx), shared.get());
  EXPECT_STREQ(kiv_context_id(shared.get()), "cl#1");
  EXPECT_FALSE(kiv_co_ctx_is_canceled());
}

CO_TEST(Context, ALongChainIsCancelledAndFreedWithoutRecursion) {
  const kiv_context_ref root = kiv_context_alloc(nullptr);
  const kiv_co_ctx_scope scope(root.get());
  for (int i = 0; i < 50'000; ++i) kiv_co_ctx_set_timeout_(3'600'000);
  kiv_context_cancel(root.get());
  EXPECT_EQ(kiv_co_ctx_state(), KIV_CANCELED);
}

CO_TEST(Context, CallbacksRunOnceOutsideCoroutinesAndValuesDieWithTheContext) {
  kiv_context_ref parent = kiv_context_alloc(nullptr);
  kiv_context_ref child = kiv_context_alloc(parent.get());
  int started = 0;
  const auto start_one = [&] {
    EXPECT_FALSE(kiv_in_coroutine());
    EXPECT_TRUE(kiv_context_is_canceled(child.get()));
    spawn([&] { ++started; });
  };
  kiv_context_on_cancel(*parent, start_one);
  kiv_context_cancel(parent.get());
  kiv_context_cancel(parent.get());
  kiv_context_on_cancel(*child, start_one);
  EXPECT_EQ(started, 0);
  settle();
  EXPECT_EQ(started, 2);

  int destroyed = 0;
  kiv_context_set_value(*parent, 3, &destroyed, [](void* count) { ++*static_cast<int*>(count); });
  parent.reset();
  EXPECT_EQ(kiv_context_value(child.get(), 3), &destroyed);
  EXPECT_EQ(kiv_context_value(child.get(), 2), nullptr);
  EXPECT_EQ(destroyed, 0);
  child.reset();
  EXPECT_EQ(destroyed, 1);
}

TEST(Context, APlainThreadLimitsCancelsAndReleasesThem) {
  const kiv_context_ref root = kiv_context_alloc(nullptr);  // Outlives the process.
  const kiv_context_ref timed = kiv_context_alloc(root.get());
  kiv_context_set_timeout(*timed, 1);
  RunningProcess process;
  const kiv_co_ref waiter = run_in(process, [&] {
    kiv_co_set_ctx(timed.get());
    EXPECT_EQ(kiv_co_io_wait_cancelable(), KIV_TIMED_OUT);
    return kiv_co_create(root.get(), [] { return kiv_co_io_wait_cancelable().to_err(); });
  });
  kiv_context_cancel(root.get());
  EXPECT_TRUE(kiv_context_is_canceled(root.get()));
  EXPECT_EQ(run_in(process, [&] { return kiv_co_join(waiter); }), -KIV_ERR_CANCELED);
}

}  // namespace
