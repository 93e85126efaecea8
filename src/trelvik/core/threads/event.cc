#include "trelvik/core/threads/event.h"

#include <chrono>
#include <condition_variable>

#include "trelvik/core/debug/assertion.h"

// One blocked Wait. It is in the event's list until it is released or gives up, and both happen
// under the event's mutex: a signal is either handed over or kept, never both.
class Event::Waiter : Common::NonCopyable {
 public:
  explicit Waiter(std::vector<Waiter*>& waiters) : waiters_(waiters) { waiters_.push_back(this); }
  ~Waiter() { std::erase(waiters_, this); }

  void Release() {
    std::erase(waiters_, this);
    released_ = true;
    wake_.notify_one();
  }

  bool Await(std::unique_lock<std::mutex>& lock, uint32_t milliseconds) {
    const auto is_released = [this] { return released_; };
    if (milliseconds != kInfinite) {
      return wake_.wait_for(lock, std::chrono::milliseconds(milliseconds), is_released);
    }
    wake_.wait(lock, is_released);
    return true;
  }

 private:
  std::vector<Waiter*>& waiters_;
  std::condition_variable wake_;
  bool released_ = false;
};

Event::~Event() {
  SAFE_ASSERT(waiters_.empty() || !"Destroying Event which is being Wait()'ed for");
}

void Event::Set() {
  const std::lock_guard lock(mutex_);
  if (!manual_reset_ && !waiters_.empty()) {
    waiters_.front()->Release();
    return;
  }
  signalled_ = true;
  while (!waiters_.empty()) waiters_.front()->Release();
}

void Event::Reset() {
  const std::lock_guard lock(mutex_);
  signalled_ = false;
}

bool Event::Wait(uint32_t milliseconds) {
  std::unique_lock lock(mutex_);
  if (signalled_) {
    signalled_ = manual_reset_;
    return true;
  }
  return milliseconds != 0 && Waiter(waiters_).Await(lock, milliseconds);
}
