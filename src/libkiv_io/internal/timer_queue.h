#pragma once

#include <cstdint>
#include <optional>

#include "libkiv_io/timer.h"

namespace kiv {

// The armed timers, by due time and then by order of arming. Event loop only.
class TimerQueue {
 public:
  TimerQueue();

  void arm(kiv_timer& timer, std::uint64_t due_us);
  void disarm(kiv_timer& timer);
  void disarm_all_of(const kiv_process& process);

  std::optional<std::uint64_t> next_due_us() const;
  // Runs the timers that are due, but none that their callbacks arm.
  void fire(std::uint64_t now_us);

 private:
  min_heap heap_;
  std::uint64_t next_sequence_ = 0;
};

}  // namespace kiv
