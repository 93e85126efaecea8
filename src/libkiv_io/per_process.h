// What a child of `fork` must not share with its parent: locks, threads, descriptors, and accounts
// of what the process has in use.
#pragma once

#include <atomic>
#include <concepts>
#include <memory>

#include "platform/export.h"

namespace kiv {

// How many forks lie between the start of the program and this process.
TRELVIK_EXPORT extern std::atomic<unsigned> forks;

// The one `T` of the process, made when it is first asked for, and never destroyed. After `fork`
// the other threads are gone in the middle of whatever they did, and descriptors are shared with
// the parent. So a child leaves its parent's object alone, and gets one of its own, which may be
// made out of a pointer to the parent's.
template <class T>
class PerProcess {
 public:
  T& get() {
    const unsigned generation = forks.load(std::memory_order_relaxed);
    Instance* current = instance_.load(std::memory_order_acquire);
    while (!current || current->generation != generation) {
      auto made = std::make_unique<Instance>(generation, current);
      if (instance_.compare_exchange_strong(current, made.get())) current = made.release();
    }
    return current->object;
  }

 private:
  struct Instance {
    Instance(unsigned its_generation,
             const Instance* its_parents) requires std::constructible_from<T, const T*>
        : generation(its_generation),
          parents(its_parents),
          object(its_parents ? &its_parents->object : nullptr) {}
    Instance(unsigned its_generation,
             const Instance* its_parents) requires std::default_initializable<T>
        : generation(its_generation), parents(its_parents), object() {}

    const unsigned generation;
    const Instance* const parents;  // Still there, which also tells leak checkers so.
    T object;
  };

  std::atomic<Instance*> instance_ = nullptr;
};

}  // namespace kiv
