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
  bool is_posting = false;  // A job to the loop, which may wait for it meanwhile.
  kiv_process* process = nullptr;
  kiv_coroutine* coroutine = nullptr;
  WorkerPool* pool = nullptr;  // On a worker thread.
  std::uint64_t disk = 0;      // What its task may wait for.
};

[[gnu::tls_model("initial-exec")]] inline constinit thread_local ThreadState this_thread;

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
