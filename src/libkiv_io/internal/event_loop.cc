#include "libkiv_io/internal/event_loop.h"

#include <uv.h>

#include <array>
#include <cerrno>
#include <optional>
#include <system_error>

#include "libkiv_io/bug.h"
#include "libkiv_io/per_process.h"
#include "platform/sockets.h"

namespace kiv {
namespace {

// While coroutines are ready, the sockets are asked about this often and not in every turn, which
// would add a system call to each switch.
constexpr std::uint64_t kBusyPollIntervalUs = 200;

// A timer that is this late tells that the process was stopped, or the loop held up.
constexpr std::uint64_t kLateUs = 100 * kMicrosPerMilli;

void require(int status) {
  if (status != 0) throw std::system_error(-status, std::generic_category());
}

// libuv ends the program when it gets only some of the descriptors that it needs.
void require_descriptors() {
  std::array<Platform::UniqueFd, 8> reserve;
  for (Platform::UniqueFd& each : reserve) {
    each = Platform::OpenNonBlockingSocket(AF_UNIX, SOCK_STREAM);
    if (!each) require(-errno);
  }
}

}  // namespace

// The loop's way to sleep in the host, until a socket is ready, a time has come, or `interrupt`.
class EventLoop::Poller {
 public:
  Poller() {
    require_descriptors();
    require(uv_loop_init(&uv));
    require(uv_async_init(&uv, &bell_, nullptr));
    require(uv_timer_init(&uv, &alarm_));
  }

  void look() { uv_run(&uv, UV_RUN_NOWAIT); }

  void sleep(std::optional<std::uint64_t> until_us) {
    uv_timer_stop(&alarm_);
    if (until_us) {
      const std::uint64_t left_us = get_elapsed_time(*until_us, get_abs_time_us());
      uv_update_time(&uv);
      // libuv runs due timers before it sleeps; stopping keeps it from sleeping on without one.
      uv_timer_start(
          &alarm_, [](uv_timer_t* alarm) { uv_stop(alarm->loop); },
          (left_us + kMicrosPerMilli - 1) / kMicrosPerMilli, 0);
    }
    uv_run(&uv, UV_RUN_ONCE);
  }

  // From any thread.
  void interrupt() { uv_async_send(&bell_); }

  uv_loop_t uv;

 private:
  uv_async_t bell_;
  uv_timer_t alarm_;
};

EventLoop::EventLoop() = default;
EventLoop::~EventLoop() = default;

uv_loop_s* EventLoop::uv() const { return poller_ ? &poller_->uv : nullptr; }

void EventLoop::post(kiv_job& job) {
  const LockingScope scope;
  if (jobs.push(job)) poller_->interrupt();
}

void EventLoop::add_user() {
  KIV_ASSERT(!this_thread.is_loop);
  std::lock_guard lock(users_mutex_);
  if (!poller_) poller_ = std::make_unique<Poller>();
  if (users_ == 0) thread_ = std::thread(&EventLoop::run, this);
  ++users_;
}

void EventLoop::remove_user() {
  std::lock_guard lock(users_mutex_);
  if (--users_ != 0) return;
  kiv_job stop;
  kiv_job_init(nullptr, stop, [this] { stopping_ = true; });
  post(stop);
  thread_.join();
}

void EventLoop::run() {
  this_thread.is_loop = true;
  for (stopping_ = false; !stopping_;) {
    turn_start_us_ = get_abs_time_us();
    jobs.run();
    catch_up();
    timers.fire(turn_start_us_);
    scheduler.run_ready();
    poll();
  }
  scheduler.free_stacks();
  poller_->look();  // Finishes closing the watchers of sockets.
}

// A deadline that has passed meanwhile must not take the data that has come meanwhile for missing.
void EventLoop::catch_up() {
  if (turn_start_us_ < timers.next_due_us().value_or(turn_start_us_) + kLateUs) return;
  poller_->look();
  scheduler.run_ready();
}

bool EventLoop::may_sleep() {
  if (scheduler.has_ready() || stopping_) return false;
  if (std::exchange(expects_job_, false) && jobs.linger()) return false;
  return jobs.begin_sleep();
}

void EventLoop::poll() {
  if (may_sleep()) {
    poller_->sleep(timers.next_due_us());
    jobs.end_sleep();
  } else if (turn_start_us_ - last_poll_us_ >= kBusyPollIntervalUs) {
    poller_->look();
  } else {
    return;
  }
  last_poll_us_ = turn_start_us_;
}

EventLoop& loop() {
  static constinit PerProcess<EventLoop> instance;
  return instance.get();
}

void call_on_loop(std::function<void()> function) {
  const LockingScope scope;
  const LoopUse use;
  kiv_job job;
  kiv_job_init(nullptr, job, std::move(function));
  loop().post(job);
  loop().jobs.await(job);
}

}  // namespace kiv
