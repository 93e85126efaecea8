#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <ostream>

#include "libkiv_io/coroutine.h"
#include "libkiv_io/process.h"

inline void PrintTo(kiv_sys_result result, std::ostream* out) {
  *out << result.raw() << " (" << result.text() << ")";
}

// A process that runs while it exists.
struct RunningProcess : kiv_process {
  RunningProcess() { EXPECT_EQ(kiv_process_start(*this, "test"), 0); }
};

// A test whose body runs as a coroutine.
#define CO_TEST(suite, name)            \
  static void suite##name##Body();      \
  TEST(suite, name) {                   \
    RunningProcess process;             \
    run_in(process, suite##name##Body); \
  }                                     \
  static void suite##name##Body()

// Queues `body` as a coroutine.
inline kiv_co_ref spawn(std::function<void()> body, kiv_context* context = nullptr) {
  return kiv_co_create(context, [body = std::move(body)] {
    body();
    return 0;
  });
}

// Lets the other coroutines run until they wait.
inline void settle() {
  for (int turn = 0; turn < 10; ++turn) kiv_co_schedule();
}
