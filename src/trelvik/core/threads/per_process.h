#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <memory>

#include "trelvik/core/non_copyable.h"

namespace Common {

// How many forks lie between the start of the program and this process.
extern constinit std::atomic<uint32_t> ForkCount;

// The one `T` of the process, for static storage. After `fork` the parent's other threads are gone
// in the middle of whatever they did, and their locks stay taken. So a child leaves its parent's
// object alone and gets one of its own, which may be made out of a pointer to the parent's.
//
// It is made when it is first asked for, and never destroyed. Threads that ask at the same time may
// make several, of which one stays.
template <class T>
class PerProcess : NonCopyable {
 public:
  constexpr PerProcess() = default;

  T& Get() {
    const uint32_t forks = ForkCount.load(std::memory_order_relaxed);
    Instance* current = instance_.load(std::memory_order_acquire);
    while (!current || current->Forks != forks) {
      auto made = std::make_unique<Instance>(forks, current);
      if (instance_.compare_exchange_strong(current, made.get())) current = made.release();
    }
    return current->Object;
  }

  bool Exists() const {
    const Instance* current = instance_;
    return current && current->Forks == ForkCount;
  }

 private:
  struct Instance {
    Instance(uint32_t forks, const Instance* parents) requires std::constructible_from<T, const T*>
        : Forks(forks), Parents(parents), Object(parents ? &parents->Object : nullptr) {}
    Instance(uint32_t forks, const Instance* parents) requires std::default_initializable<T>
        : Forks(forks), Parents(parents) {}

    const uint32_t Forks;
    const Instance* const Parents;  // Still there, which also tells leak checkers so.
    T Object;
  };

  std::atomic<Instance*> instance_ = nullptr;
};

}  // namespace Common
