#pragma once

#include <chrono>

namespace Platform {

// Monotonic time that goes on while the machine sleeps, which std::chrono::steady_clock does not on
// every host.
std::chrono::milliseconds SleeplessTime();

}  // namespace Platform
