#pragma once

#include <poll.h>

#include <chrono>
#include <optional>
#include <span>

namespace Network {

// Waits until one of the entries has an event, and tells whether one has: false when the time runs
// out or poll fails. A signal neither ends the wait nor prolongs it.
bool WaitForEvents(std::span<pollfd> entries,
                   std::optional<std::chrono::milliseconds> limit = std::nullopt);

}  // namespace Network
