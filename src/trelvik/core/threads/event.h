#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

#include "trelvik/core/non_copyable.h"

// A signal between threads. A manual-reset event releases every waiter and stays set until Reset.
// An auto-reset event releases the one who has waited longest or, with nobody waiting, stays set
// until one Wait consumes it.
//
// Inside namespace Common write ::Event: Common::Event is the trace hub's function.
class Event : Common::NonCopyable {
 public:
  // As a time limit: none.
  static constexpr uint32_t kInfinite = 0xFFFFFFFF;

  Event(bool manual_reset, bool signalled) : manual_reset_(manual_reset), signalled_(signalled) {}
  // Nobody may be inside Wait. The only waiter may destroy the event as soon as it is released.
  ~Event();

  void Set();
  void Reset();

  void Wait() { Wait(kInfinite); }
  // False when the time ran out, on the monotonic clock; 0 only looks.
  bool Wait(uint32_t milliseconds);

 private:
  class Waiter;

  std::mutex mutex_;
  std::vector<Waiter*> waiters_;  // oldest first
  const bool manual_reset_;
  bool signalled_;
};
