#include "trelvik/network/sockets/wait.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <limits>

namespace Network {
namespace {

using Clock = std::chrono::steady_clock;

constexpr int kForever = -1;

int MillisecondsUntil(Clock::time_point deadline) {
  const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
  return static_cast<int>(std::clamp<int64_t>(left.count(), 0, std::numeric_limits<int>::max()));
}

}  // namespace

bool WaitForEvents(std::span<pollfd> entries, std::optional<std::chrono::milliseconds> limit) {
  const Clock::time_point start = Clock::now();
  while (true) {
    const int timeout = limit ? MillisecondsUntil(start + *limit) : kForever;
    const int ready = poll(entries.data(), entries.size(), timeout);
    if (ready >= 0 || errno != EINTR) return ready > 0;
  }
}

}  // namespace Network
