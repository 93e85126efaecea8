#pragma once

#include <cstdint>
#include <utility>

struct kiv_coroutine;
struct kiv_process;

namespace kiv {

class WorkerPool;

// What the calling thread is to the runtime. All empty on a plain thread.
struct ThreadState {
  bool is_loop = false;
  bool is_locking = false;  // See LockingScope.
  kiv_process* process = nullptr;
  kiv_coroutine* coroutine = nullptr;
  WorkerPool* pool = nullptr;  // On a worker thread.
  std::uint64_t disk = 0;      // What its task may wait for.
};

[[gnu::tls_model("initial-exec")]] inline constinit thread_local ThreadState this_thread;

// While this exists, the thread may hold what the loop or the end of a process waits for. `exit`,
// called by a signal's handler, then waits for neither.
class LockingScope {
 public:
  LockingScope() : saved_(std::exchange(this_thread.is_locking, true)) {}
  LockingScope(const LockingScope&) = delete;
  LockingScope& operator=(const LockingScope&) = delete;
  ~LockingScope() { this_thread.is_locking = saved_; }

 private:
  bool saved_;
};

// Runs a callback on the loop in the name of `process`, outside any coroutine.
class CallbackScope {
 public:
  explicit CallbackScope(kiv_process* process)
      : saved_(std::exchange(this_thread, {.is_loop = true, .process = process})) {}
  CallbackScope(const CallbackScope&) = delete;
  CallbackScope& operator=(const CallbackScope&) = delete;
  ~CallbackScope() { this_thread = saved_; }

 private:
  ThreadState saved_;
};

}  // namespace kiv
