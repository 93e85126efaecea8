#pragma once

#include <sys/resource.h>

#include <atomic>
#include <functional>
#include <thread>

#include "trelvik/core/non_copyable.h"

namespace Common::Testing {

// Runs `body` on `count` threads at once and waits for them all.
void RunOnThreads(int count, const std::function<void(int index)>& body);

// Waits until the thread that stores its gettid() in `kernel_id` has done so and is blocked or
// gone.
void AwaitAsleep(const std::atomic<pid_t>& kernel_id);

// Makes a call on a thread of its own. The constructor returns once the call has blocked or ended,
// so that a test knows the order of its waiters without guessing at times.
class BackgroundCall {
 public:
  explicit BackgroundCall(std::function<void()> call);

  bool HasReturned() const { return returned_; }
  void Join() { thread_.join(); }

 private:
  std::atomic<pid_t> kernel_id_ = 0;
  std::atomic<bool> returned_ = false;
  std::jthread thread_;
};

// Changes the soft limit of the stack, which is the stack size of each new Common::Thread. The
// tests of any room may use it.
class ScopedStackLimit : NonCopyable {
 public:
  // No address space has room for such a stack, so no thread can be created.
  static constexpr rlim_t kNoThreads = rlim_t{1} << 60;

  explicit ScopedStackLimit(rlim_t bytes) {
    getrlimit(RLIMIT_STACK, &previous_);
    const rlimit limit{bytes, previous_.rlim_max};
    in_force_ = setrlimit(RLIMIT_STACK, &limit) == 0;
  }
  ~ScopedStackLimit() { setrlimit(RLIMIT_STACK, &previous_); }

  // False when the hard limit forbids it.
  bool IsInForce() const { return in_force_; }

 private:
  rlimit previous_{};
  bool in_force_;
};

}  // namespace Common::Testing
