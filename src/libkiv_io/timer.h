// Timers. Their callbacks run on the event loop outside any coroutine: they may wake and create
// coroutines, but not wait. Any thread may arm and stop a timer.
#pragma once

#include <cstdint>
#include <functional>

#include "libkiv_io/min_heap.h"
#include "platform/export.h"

struct kiv_process;

// Stops itself when destroyed. Its fields are the runtime's.
struct TRELVIK_EXPORT kiv_timer {
  kiv_timer() = default;
  kiv_timer(const kiv_timer&) = delete;
  kiv_timer& operator=(const kiv_timer&) = delete;
  ~kiv_timer();

  kiv_process* process = nullptr;
  std::function<void()> callback;
  mh_node node;
  std::uint64_t due_us = 0;
  std::uint64_t sequence = 0;
};

// Binds a timer that is not armed to its callback, and to the process in whose name that runs.
TRELVIK_EXPORT void init_timer(kiv_process* process, kiv_timer& timer,
                               std::function<void()> callback);

// Arms the timer to fire once, `ms` milliseconds from now, whether or not it was armed. With 0 it
// fires on the loop's next turn, never inside this call.
TRELVIK_EXPORT void mod_timer(kiv_timer& timer, std::uint32_t ms);

// Stops the timer. When this returns its callback is not running (unless it is the caller) and
// will not run, even if it re-arms the timer each time.
TRELVIK_EXPORT void del_timer_sync(kiv_timer& timer);

// True while the timer is armed. Event loop only.
inline bool timer_pending(const kiv_timer& timer) { return mh_is_linked(timer.node); }
