#pragma once

#include <cstdint>
#include <memory>

#include "trelvik/core/threads/thread_accessor.h"

namespace Common {

struct ThreadData;

// A thread of its own, running from construction on. It has a stack as large as the main thread's
// and receives no signals but those of its own faults.
class Thread final : public ThreadAccessor {
 public:
  // When the system gives no thread, that is an assertion and GetId is 0: Wait then returns at
  // once, and a timed Wait runs out.
  explicit Thread(ThreadFunction function);
  // Wait or detach first. Otherwise this is an assertion, and the thread runs on detached.
  ~Thread() override;

  void Wait() override;
  // Every value is a limit; none stands for "for ever".
  bool Wait(uint32_t milliseconds) override;
  // Ends the thread without an exit code, by unwinding its stack. A last resort for one that is
  // blocked in Sleep, an Event, a Semaphore or a Mutex: hitting it anywhere else may end the whole
  // process. A thread that had ended before, or terminates itself, must still be waited for.
  void Terminate() override;
  // Gives up the right to wait: the thread runs on by itself.
  void Detach();

  // 0 once the thread has been waited for.
  ThreadId GetId() const override;
  // Only before the thread has been waited for. The host may know fewer levels; GetPriority
  // reports what was asked for, and Normal once the thread has ended.
  void SetPriority(Priority priority) override;
  Priority GetPriority() const override;
  uint32_t GetExitCode() const override;

 private:
  std::shared_ptr<ThreadData> data_;  // shared with the running thread
};

// Sleeps the whole time, also when signals arrive.
void Sleep(uint32_t milliseconds);

}  // namespace Common
