#include "trelvik/core/threads/static_mutex.h"

namespace Common {

void StaticMutex::Lock() {
  const ThreadId self = GetCurrentThreadId();
  // Relaxed is enough: only this thread can have stored its own identity.
  if (owner_.load(std::memory_order_relaxed) != self) {
    State expected = State::Free;
    if (!state_.compare_exchange_strong(expected, State::Held)) {
      // Whoever had to wait takes the lock as Contended, because others may be waiting still.
      while (state_.exchange(State::Contended) != State::Free) state_.wait(State::Contended);
    }
    owner_.store(self, std::memory_order_relaxed);
  }
  ++recursion_count_;
}

void StaticMutex::Unlock() {
  if (--recursion_count_ > 0) return;
  owner_.store(0, std::memory_order_relaxed);
  // All, not one: the library may park the waiters of several variables on one word.
  if (state_.exchange(State::Free) == State::Contended) state_.notify_all();
}

}  // namespace Common
