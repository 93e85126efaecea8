#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

#include "trelvik/core/non_copyable.h"

// A counting semaphore that serves its waiters first in, first out. A signal handler does not
// interrupt a wait.
class Semaphore : Common::NonCopyable {
 public:
  explicit Semaphore(uint32_t initial_count) : granted_(initial_count) {}

  // Lets `count` more waits pass.
  void Signal(uint32_t count = 1);
  void Wait();

 private:
  std::mutex mutex_;
  std::condition_variable signalled_;
  // Each wait draws the next ticket and passes once that many have been granted.
  uint64_t drawn_ = 0;
  uint64_t granted_;
};
