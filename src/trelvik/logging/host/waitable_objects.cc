#include "trelvik/logging/host/waitable_objects.h"

#include <algorithm>
#include <cerrno>

namespace Logging {

bool WaitableObjects::Wait(std::optional<Deadline> deadline) {
  for (;;) {
    int milliseconds = -1;
    if (deadline) {
      const auto left = *deadline - std::chrono::steady_clock::now();
      milliseconds = static_cast<int>(std::chrono::ceil<std::chrono::milliseconds>(left).count());
      if (milliseconds <= 0) return false;
    }
    const int ready = poll(entries_.data(), entries_.size(), milliseconds);
    if (ready >= 0 || errno != EINTR) return ready > 0;
  }
}

bool WaitableObjects::EventFor(int fd) const {
  return std::ranges::any_of(
      entries_, [fd](const pollfd& entry) { return entry.fd == fd && entry.revents != 0; });
}

}  // namespace Logging
