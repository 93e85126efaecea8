#pragma once

#include <atomic>
#include <memory>

namespace kiv {

// How many forks lie between the start of the program and this process.
inline constinit std::atomic<unsigned> forks = 0;

// The one `T` of the process, made when it is first asked for, and never destroyed. After `fork`
// the other threads are gone in the middle of whatever they did, and descriptors are shared with
// the parent. So a child leaves its parent's object alone, and gets one of its own.
template <class T>
class PerProcess {
 public:
  T& get() {
    const unsigned generation = forks.load(std::memory_order_relaxed);
    Instance* current = instance_.load(std::memory_order_acquire);
    while (!current || current->generation != generation) {
      auto made = std::make_unique<Instance>(generation);
      if (instance_.compare_exchange_strong(current, made.get())) current = made.release();
    }
    return current->object;
  }

 private:
  struct Instance {
    explicit Instance(unsigned its_generation) : generation(its_generation) {}
    const unsigned generation;
    T object;
  };

  std::atomic<Instance*> instance_ = nullptr;
};

}  // namespace kiv
