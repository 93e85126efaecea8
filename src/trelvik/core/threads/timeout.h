#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "trelvik/core/non_copyable.h"

namespace Common {

class TimeoutImpl;

// A one-shot timer on the monotonic clock, armed from construction on. One monitor thread serves
// all time-outs, for as long as any exists.
class Timeout : NonCopyable {
 public:
  // Where the callback runs.
  enum class Mode {
    Synchronous,   // on the monitor thread, where it holds up every later time-out
    Asynchronous,  // on a pool thread of its own or, when there is none to be had, as above
  };

  // The callback must not throw. Throws kCannotCreateThread when the monitor cannot be started.
  Timeout(std::function<void()> callback, uint32_t milliseconds, Mode mode);
  // Stops the time-out.
  ~Timeout();

  // When this returns, the callback is not running and never will: it waits for one that runs on
  // another thread, so hold no lock that the callback needs. The callback itself may stop or
  // destroy its time-out.
  void Stop();

 private:
  std::shared_ptr<TimeoutImpl> impl_;
};

}  // namespace Common
