// Clocks. All may be read from any thread.
#pragma once

#include <cstdint>

#include "platform/export.h"

// A limit in milliseconds that never runs out.
inline constexpr std::uint32_t KIV_NO_TIMEOUT = 0xFFFFFFFF;

// Monotonic time.
TRELVIK_EXPORT std::uint64_t get_abs_time_us();
TRELVIK_EXPORT std::uint64_t get_abs_time_ms();

// Monotonic time: on the event loop that of the start of its current turn, elsewhere the real one.
TRELVIK_EXPORT std::uint64_t get_abs_time_fast_us();
TRELVIK_EXPORT std::uint64_t get_abs_time_fast_ms();

// Wall-clock time since 1970.
TRELVIK_EXPORT std::uint64_t get_real_time_ms();

// `later - earlier`, or 0 if that is negative.
constexpr std::uint64_t get_elapsed_time(std::uint64_t later, std::uint64_t earlier) {
  return static_cast<std::int64_t>(later - earlier) > 0 ? later - earlier : 0;
}
