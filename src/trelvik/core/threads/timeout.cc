#include "trelvik/core/threads/timeout.h"

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <utility>

#include "trelvik/core/threads/mutex.h"
#include "trelvik/core/threads/static_mutex.h"
#include "trelvik/core/threads/thread_pool.h"

// Lock order: a time-out's own lock, then that of the pending time-outs.

namespace Common {
namespace {

using Clock = std::chrono::steady_clock;

// The armed time-outs, earliest first.
class PendingTimeouts {
 public:
  void Attach(Clock::time_point deadline, std::shared_ptr<TimeoutImpl> timeout) {
    const std::lock_guard lock(mutex_);
    const Key key{deadline, timeout.get()};
    const auto position = timeouts_.emplace(key, std::move(timeout)).first;
    if (position == timeouts_.begin()) changed_.notify_one();
  }

  void Detach(Clock::time_point deadline, const TimeoutImpl* timeout) {
    const std::lock_guard lock(mutex_);
    timeouts_.erase({deadline, timeout});
  }

  // Waits for the next one that is due and takes it out; null after Close.
  std::shared_ptr<TimeoutImpl> AwaitDue() {
    std::unique_lock lock(mutex_);
    while (!closed_) {
      if (timeouts_.empty()) {
        changed_.wait(lock);
        continue;
      }
      const Clock::time_point deadline = timeouts_.begin()->first.first;
      if (deadline <= Clock::now()) return std::move(timeouts_.extract(timeouts_.begin()).mapped());
      changed_.wait_until(lock, deadline);
    }
    return nullptr;
  }

  void Close() {
    const std::lock_guard lock(mutex_);
    closed_ = true;
    changed_.notify_one();
  }

 private:
  using Key = std::pair<Clock::time_point, const TimeoutImpl*>;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::map<Key, std::shared_ptr<TimeoutImpl>> timeouts_;
  bool closed_ = false;
};

// The pool task that expires the pending time-outs. Each time-out keeps it alive.
class TimeoutMonitor : NonCopyable {
 public:
  static std::shared_ptr<TimeoutMonitor> GetInstance() {
    static constinit StaticMutex mutex;
    static auto& current = *new std::weak_ptr<TimeoutMonitor>;
    const LockGuard lock(mutex);
    std::shared_ptr<TimeoutMonitor> monitor = current.lock();
    if (monitor == nullptr) current = monitor = std::make_shared<TimeoutMonitor>();
    return monitor;
  }

  TimeoutMonitor()
      : task_(ThreadPool::CreateThread([pending = pending_] { return TimeoutThread(*pending); })) {}

  ~TimeoutMonitor() {
    pending_->Close();
    // The last time-out may be dropped by the task itself, which then ends without us.
    if (task_->GetId() != GetCurrentThreadId()) task_->Wait();
  }

  PendingTimeouts& Pending() { return *pending_; }

 private:
  static uint32_t TimeoutThread(PendingTimeouts& pending);

  const std::shared_ptr<PendingTimeouts> pending_ = std::make_shared<PendingTimeouts>();
  const std::unique_ptr<ThreadAccessor> task_;
};

}  // namespace

// Whoever expires a time-out holds a reference, so this outlives a callback that destroys its
// Timeout.
class TimeoutImpl : public std::enable_shared_from_this<TimeoutImpl> {
 public:
  TimeoutImpl(std::function<void()> callback, uint32_t milliseconds, Timeout::Mode mode)
      : deadline_(Clock::now() + std::chrono::milliseconds(milliseconds)),
        mode_(mode),
        callback_(std::move(callback)) {}

  void Start() { monitor_->Pending().Attach(deadline_, shared_from_this()); }

  void Stop() {
    const LockGuard lock(mutex_);
    callback_ = nullptr;
    monitor_->Pending().Detach(deadline_, this);
  }

  void TimeExpired() {
    if (mode_ == Timeout::Mode::Synchronous || !FireOnPoolThread()) Fire();
  }

 private:
  void Fire() {
    const LockGuard lock(mutex_);
    if (const auto callback = std::exchange(callback_, nullptr)) callback();
  }

  bool FireOnPoolThread() {
    const auto fire = [self = shared_from_this()] {
      self->Fire();
      return 0U;
    };
    return DefaultThreadPool().GetThreadHandle(fire, ThreadAccessor::Priority::Normal) != nullptr;
  }

  const std::shared_ptr<TimeoutMonitor> monitor_ = TimeoutMonitor::GetInstance();
  const Clock::time_point deadline_;
  const Timeout::Mode mode_;
  // Held while the callback runs. That makes Stop wait on every other thread and, the lock being
  // recursive, return at once on the callback's own.
  Mutex mutex_;
  std::function<void()> callback_;  // empty once it has fired or been stopped
};

uint32_t TimeoutMonitor::TimeoutThread(PendingTimeouts& pending) {
  while (const std::shared_ptr<TimeoutImpl> timeout = pending.AwaitDue()) timeout->TimeExpired();
  return 0;
}

Timeout::Timeout(std::function<void()> callback, uint32_t milliseconds, Mode mode)
    : impl_(std::make_shared<TimeoutImpl>(std::move(callback), milliseconds, mode)) {
  impl_->Start();
}

Timeout::~Timeout() { Stop(); }

void Timeout::Stop() { impl_->Stop(); }

}  // namespace Common
