#pragma once

#include <atomic>

namespace kiv {

// Waits a few microseconds for another thread without sleeping: falling asleep and being woken
// costs ten times what a short `run_in` does. It learns from its waits. After each one in vain it
// passes up twice as many chances, so that slow answers and a crowded machine cost next to nothing.
// One object serves one thread.
class Spinner {
 public:
  // True if `flag` has become true; else the caller sleeps as it would have.
  bool await(const std::atomic<bool>& flag);

  // The calling thread computes while this exists. Nobody spins when those leave no two cores free,
  // one to wait on and one to answer.
  class CoreInUse {
   public:
    CoreInUse();
    CoreInUse(const CoreInUse&) = delete;
    CoreInUse& operator=(const CoreInUse&) = delete;
    ~CoreInUse();
  };

 private:
  unsigned to_pass_up_ = 0;
  unsigned penalty_ = 0;  // What the next wait in vain makes of `to_pass_up_`.
};

}  // namespace kiv
