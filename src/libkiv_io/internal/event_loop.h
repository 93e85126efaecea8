#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>

#include "libkiv_io/internal/job_queue.h"
#include "libkiv_io/internal/scheduler.h"
#include "libkiv_io/internal/this_thread.h"
#include "libkiv_io/internal/timer_queue.h"

struct uv_loop_s;

namespace kiv {

inline constexpr std::uint64_t kMicrosPerMilli = 1000;

// The one event loop of the process. A turn runs the queued jobs, the due timers and the ready
// coroutines, and then asks the host about the sockets. The object lives for ever; its thread runs
// while a `LoopUse` exists.
class EventLoop {
 public:
  EventLoop();
  ~EventLoop();

  // From any thread.
  void post(kiv_job& job);

  // A thread has got its answer, and may be back with its next call before the loop could sleep.
  void expect_job() { expects_job_ = true; }

  std::uint64_t turn_start_us() const { return turn_start_us_; }
  uv_loop_s* uv() const;

  JobQueue jobs;
  TimerQueue timers;
  Scheduler scheduler;

 private:
  friend class LoopUse;
  class Poller;

  void add_user();
  void remove_user();
  void run();
  void poll();
  void catch_up();
  bool may_sleep();

  std::unique_ptr<Poller> poller_;  // From the first user on.
  std::uint64_t turn_start_us_ = 0;
  std::uint64_t last_poll_us_ = 0;
  bool stopping_ = false;
  bool expects_job_ = false;

  std::mutex users_mutex_;
  unsigned users_ = 0;
  std::thread thread_;
};

EventLoop& loop();

// Keeps the loop's thread running. Made and destroyed off the loop. Making the first one throws
// std::system_error when descriptors or threads are short.
class LoopUse {
 public:
  LoopUse() { loop().add_user(); }
  LoopUse(const LoopUse&) = delete;
  LoopUse& operator=(const LoopUse&) = delete;
  ~LoopUse() { loop().remove_user(); }
};

// Has the loop call `function` between two of its steps, and waits for that. Off the loop only.
void call_on_loop(std::function<void()> function);

// Calls `function`, which must not wait, on the loop: directly if this is the loop.
template <class Function>
void on_loop(const Function& function) {
  if (this_thread.is_loop) {
    function();
  } else {
    call_on_loop(function);
  }
}

}  // namespace kiv
