#include "libkiv_io/timer.h"

#include "libkiv_io/bug.h"
#include "libkiv_io/internal/event_loop.h"

kiv_timer::~kiv_timer() { del_timer_sync(*this); }

void init_timer(kiv_process* process, kiv_timer& timer, std::function<void()> callback) {
  KIV_ASSERT(!timer_pending(timer));
  timer.process = process;
  timer.callback = std::move(callback);
}

void mod_timer(kiv_timer& timer, std::uint32_t ms) {
  KIV_ASSERT(timer.callback);
  // From the real clock: the turn's own may be old, and the timer would fire early.
  const std::uint64_t due_us = get_abs_time_us() + ms * kiv::kMicrosPerMilli;
  kiv::on_loop([&] { kiv::loop().timers.arm(timer, due_us); });
}

void del_timer_sync(kiv_timer& timer) {
  if (timer.callback) kiv::on_loop([&] { kiv::loop().timers.disarm(timer); });
}
