#pragma once

#include <cstdint>
#include <functional>

#include "trelvik/core/non_copyable.h"
#include "trelvik/core/threads/thread_id.h"

namespace Common {

// What a thread runs; its result is the exit code. An exception that leaves it ends the process.
using ThreadFunction = std::function<uint32_t()>;

// The owner's handle to a started thread or pool task; for one thread at a time.
class ThreadAccessor : NonCopyable {
 public:
  enum class Priority { Lowest = 0, BelowNormal = 1, Normal = 2, Highest = 3 };

  // The exit code until the function has returned.
  static constexpr uint32_t kNoExitCode = 0xFFFFFFFF;

  virtual ~ThreadAccessor() = default;

  // Waits for the end.
  virtual void Wait() = 0;
  // The same, or false when the time ran out first, on the monotonic clock.
  virtual bool Wait(uint32_t milliseconds) = 0;
  virtual void Terminate() = 0;

  virtual ThreadId GetId() const = 0;
  virtual void SetPriority(Priority priority) = 0;
  virtual Priority GetPriority() const = 0;
  virtual uint32_t GetExitCode() const = 0;
};

}  // namespace Common
