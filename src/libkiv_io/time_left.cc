#include "libkiv_io/time_left.h"

#include <algorithm>

#include "libkiv_io/clock.h"
#include "libkiv_io/internal/context_record.h"

std::uint32_t kiv_context_time_left(const kiv_context* context) {
  std::uint64_t left_ms = KIV_NO_TIMEOUT;
  for (; context; context = context->parent) {
    const kiv_timer& deadline = context->deadline;
    if (!timer_pending(deadline)) continue;
    left_ms = std::min(left_ms, get_elapsed_time(deadline.due_us, get_abs_time_fast_us()) / 1000);
  }
  return static_cast<std::uint32_t>(left_ms);
}
