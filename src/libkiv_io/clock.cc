#include "libkiv_io/clock.h"

#include <chrono>

#include "libkiv_io/internal/event_loop.h"

namespace {

template <class Unit, class Clock>
std::uint64_t now() {
  return std::chrono::duration_cast<Unit>(Clock::now().time_since_epoch()).count();
}

}  // namespace

std::uint64_t get_abs_time_us() {
  return now<std::chrono::microseconds, std::chrono::steady_clock>();
}
std::uint64_t get_abs_time_ms() { return get_abs_time_us() / kiv::kMicrosPerMilli; }

std::uint64_t get_abs_time_fast_us() {
  return kiv::this_thread.is_loop ? kiv::loop().turn_start_us() : get_abs_time_us();
}
std::uint64_t get_abs_time_fast_ms() { return get_abs_time_fast_us() / kiv::kMicrosPerMilli; }

std::uint64_t get_real_time_ms() {
  return now<std::chrono::milliseconds, std::chrono::system_clock>();
}
