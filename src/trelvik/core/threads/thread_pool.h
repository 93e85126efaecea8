#pragma once

#include <memory>

#include "trelvik/core/error_code.h"
#include "trelvik/core/non_copyable.h"
#include "trelvik/core/threads/thread_accessor.h"

namespace Common {

class PoolImpl;

inline constexpr ErrorCode kCannotCreateThread{7};

// Reusable threads for short tasks. A task never queues: without an idle worker it gets a new one.
// Up to 16 workers stay idle, and the one released last is the first reused.
class ThreadPoolImpl : NonCopyable {
 public:
  ThreadPoolImpl();
  // Ends the idle workers. A task that is still handed out is an assertion, and runs on.
  ~ThreadPoolImpl();

  // Starts a task; null when the system gives no thread. Any thread may call it.
  //
  // The worker is free again once the task has ended and its accessor is gone, in either order.
  // The accessor supports neither Terminate nor SetPriority, and its timed Wait takes 0xFFFFFFFF
  // as "for ever".
  std::unique_ptr<ThreadAccessor> GetThreadHandle(ThreadFunction function,
                                                  ThreadAccessor::Priority priority);

 private:
  std::shared_ptr<PoolImpl> pool_;  // shared with the workers that carry a task
};

// The process's pool. It is never destroyed, so it also serves code that runs during exit.
ThreadPoolImpl& DefaultThreadPool();

namespace ThreadPool {

// Starts a task on the default pool, or throws kCannotCreateThread.
std::unique_ptr<ThreadAccessor> CreateThread(
    ThreadFunction function, ThreadAccessor::Priority priority = ThreadAccessor::Priority::Normal);

}  // namespace ThreadPool

}  // namespace Common
