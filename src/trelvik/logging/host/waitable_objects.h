#pragma once

#include <poll.h>

#include <chrono>
#include <optional>
#include <vector>

namespace Logging {

using Deadline = std::chrono::steady_clock::time_point;

inline Deadline DeadlineAfter(std::chrono::milliseconds time) {
  return std::chrono::steady_clock::now() + time;
}

// Descriptors that one thread waits for. They stay their owners'.
class WaitableObjects {
 public:
  // A descriptor of -1 never signals.
  void Add(int fd, short events = POLLIN) { entries_.push_back({fd, events, 0}); }

  // Waits until one signals. False when waiting fails, and from the deadline on even if one is
  // ready, so that a busy peer cannot keep a loop going.
  bool Wait(std::optional<Deadline> deadline = std::nullopt);

  // Whether the descriptor signalled in the last wait.
  bool EventFor(int fd) const;

 private:
  std::vector<pollfd> entries_;
};

}  // namespace Logging
