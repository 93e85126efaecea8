#include "libkiv_io/internal/abandonable_call.h"

#include <deque>
#include <memory>
#include <mutex>
#include <system_error>
#include <thread>

#include "libkiv_io/coroutine.h"
#include "libkiv_io/internal/scheduler.h"
#include "libkiv_io/job.h"
#include "libkiv_io/per_process.h"
#include "libkiv_io/waits.h"

namespace kiv {
namespace {

constexpr std::size_t kMaxThreads = 64;
constexpr std::uint32_t kRetryMs = 100;

struct Call {
  std::function<void()> function;
  kiv_job* homecoming;  // Null once nobody waits for the end.
};

// Detached threads, which end when no call is left.
class CallThreads {
 public:
  // False if no thread can be had.
  bool submit(const std::shared_ptr<Call>& call) {
    const std::lock_guard lock(mutex_);
    if (threads_ < kMaxThreads) {
      try {
        std::thread([this] { work(); }).detach();
        ++threads_;
      } catch (const std::system_error&) {
        if (threads_ == 0) return false;
      }
    }
    calls_.push_back(call);
    return true;
  }

  void abandon(const std::shared_ptr<Call>& call) {
    const std::lock_guard lock(mutex_);
    call->homecoming = nullptr;
    std::erase(calls_, call);
  }

 private:
  void work() {
    std::unique_lock lock(mutex_);
    while (!calls_.empty()) {
      const std::shared_ptr<Call> call = std::move(calls_.front());
      calls_.pop_front();
      lock.unlock();
      call->function();
      lock.lock();
      if (call->homecoming) kiv_job_wakeup(*call->homecoming);
    }
    --threads_;
  }

  std::mutex mutex_;
  std::deque<std::shared_ptr<Call>> calls_;
  std::size_t threads_ = 0;
};

constinit PerProcess<CallThreads> call_threads;

}  // namespace

kiv_sys_result call_abandonable(std::function<void()> function) {
  kiv_co_event finished;
  kiv_job homecoming;
  kiv_job_init(running().process, homecoming, [&finished] { kiv_co_event_signal(finished); });
  const auto call = std::make_shared<Call>(Call{std::move(function), &homecoming});

  CallThreads& threads = call_threads.get();
  for (;;) {
    if (const kiv_sys_result state = kiv_co_ctx_state(); state.failed()) return state;
    if (threads.submit(call)) break;
    static_cast<void>(kiv_co_io_wait_cancelable(kRetryMs));
  }
  const kiv_sys_result waited = kiv_co_event_wait_cancelable(finished);
  if (waited.failed()) threads.abandon(call);
  return waited;
}

}  // namespace kiv
