#pragma once

#include <atomic>
#include <cstdint>

#include "trelvik/core/threads/lock_guard.h"
#include "trelvik/core/threads/thread_id.h"

namespace Common {

// A recursive lock for static storage: all zero is the unlocked state and there is nothing to
// destroy, so it works before `main` and during exit. Hold it with a LockGuard.
class StaticMutex {
 public:
  void Lock();
  // Only its owner may call this.
  void Unlock();

 private:
  enum class State : uint32_t { Free = 0, Held, Contended };

  std::atomic<State> state_ = State::Free;
  std::atomic<ThreadId> owner_ = 0;
  uint64_t recursion_count_ = 0;  // the owner's alone
};

}  // namespace Common
