#pragma once

#include <boost/context/detail/fcontext.hpp>
#include <cstddef>

namespace kiv {

// A stack above a guard zone, and the switch to it and back. It keeps the exceptions in flight on
// each stack apart, and tells the sanitizers of each switch. One thread makes, runs and ends it.
class Fiber {
 public:
  // The first `resume` calls `entry`, which never returns.
  explicit Fiber(void (*entry)());
  Fiber(const Fiber&) = delete;
  Fiber& operator=(const Fiber&) = delete;
  // Does not unwind: the suspended stack must own nothing.
  ~Fiber();

  // Runs the fiber until it calls `suspend`.
  void resume();
  void suspend();

 private:
  // The C++ ABI's per-thread record of exceptions.
  struct ExceptionState {
    void* caught = nullptr;
    unsigned uncaught = 0;
  };

  static void start(boost::context::detail::transfer_t from);
  void swap_exception_state();

  void (*entry_)();
  std::byte* stack_;  // Its lowest address, just above the guard zone.
  boost::context::detail::fcontext_t own_context_;
  boost::context::detail::fcontext_t resumer_context_ = nullptr;
  ExceptionState parked_exceptions_;  // Of the side that is not running.

  // For the sanitizers.
  [[maybe_unused]] const void* resumer_stack_ = nullptr;
  [[maybe_unused]] std::size_t resumer_stack_size_ = 0;
  [[maybe_unused]] void* own_tsan_fiber_ = nullptr;
  [[maybe_unused]] void* resumer_tsan_fiber_ = nullptr;
};

}  // namespace kiv
