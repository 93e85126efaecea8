#include "libkiv_io/internal/fiber.h"

#include <cxxabi.h>
#include <sys/mman.h>

#include <utility>

#include "libkiv_io/bug.h"
#include "libkiv_io/error.h"

#ifndef __has_feature
#define __has_feature(feature) 0
#endif

#if defined(__SANITIZE_ADDRESS__) || __has_feature(address_sanitizer)
#include <sanitizer/asan_interface.h>
#include <sanitizer/lsan_interface.h>
#define WITH_ASAN(...) __VA_ARGS__
#else
#define WITH_ASAN(...)
#endif

#if defined(__SANITIZE_THREAD__) || __has_feature(thread_sanitizer)
#include <sanitizer/tsan_interface.h>
#define WITH_TSAN(...) __VA_ARGS__
#else
#define WITH_TSAN(...)
#endif

namespace kiv {
namespace {

using boost::context::detail::jump_fcontext;
using boost::context::detail::make_fcontext;

// The address sanitizer's red zones make frames several times as large.
constexpr std::size_t kStackSize = 256 * 1024 WITH_ASAN(*4);
// The stacks lie side by side, and a frame with a buffer would step over a guard of one page into
// the next. No frame that fits a stack gets over this one, which costs only addresses.
constexpr std::size_t kGuardSize = kStackSize;

std::byte* map_stack() {
  void* mapping = mmap(nullptr, kGuardSize + kStackSize, PROT_READ | PROT_WRITE,
                       MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (mapping == MAP_FAILED || mprotect(mapping, kGuardSize, PROT_NONE) != 0) {
    kiv_fatal("no memory for a coroutine's stack: %s", kiv_sys_result::failure(errno).text());
  }
  return static_cast<std::byte*>(mapping) + kGuardSize;
}

}  // namespace

Fiber::Fiber(void (*entry)())
    : entry_(entry),
      stack_(map_stack()),
      own_context_(make_fcontext(stack_ + kStackSize, kStackSize, start)) {
  WITH_ASAN(__lsan_register_root_region(stack_, kStackSize));
  WITH_TSAN(own_tsan_fiber_ = __tsan_create_fiber(0));
  WITH_TSAN(resumer_tsan_fiber_ = __tsan_get_current_fiber());
}

Fiber::~Fiber() {
  WITH_TSAN(__tsan_destroy_fiber(own_tsan_fiber_));
  WITH_ASAN(__lsan_unregister_root_region(stack_, kStackSize));
  WITH_ASAN(__asan_unpoison_memory_region(stack_, kStackSize));
  munmap(stack_ - kGuardSize, kGuardSize + kStackSize);
}

void Fiber::resume() {
  swap_exception_state();
  WITH_ASAN(void* fake_stack = nullptr);
  WITH_ASAN(__sanitizer_start_switch_fiber(&fake_stack, stack_, kStackSize));
  WITH_TSAN(__tsan_switch_to_fiber(own_tsan_fiber_, 0));
  own_context_ = jump_fcontext(own_context_, this).fctx;
  WITH_ASAN(__sanitizer_finish_switch_fiber(fake_stack, nullptr, nullptr));
  swap_exception_state();
}

void Fiber::suspend() {
  WITH_ASAN(void* fake_stack = nullptr);
  WITH_ASAN(__sanitizer_start_switch_fiber(&fake_stack, resumer_stack_, resumer_stack_size_));
  WITH_TSAN(__tsan_switch_to_fiber(resumer_tsan_fiber_, 0));
  resumer_context_ = jump_fcontext(resumer_context_, nullptr).fctx;
  WITH_ASAN(__sanitizer_finish_switch_fiber(fake_stack, nullptr, nullptr));
}

void Fiber::start(boost::context::detail::transfer_t from) {
  Fiber& self = *static_cast<Fiber*>(from.data);
  WITH_ASAN(
      __sanitizer_finish_switch_fiber(nullptr, &self.resumer_stack_, &self.resumer_stack_size_));
  self.resumer_context_ = from.fctx;
  self.entry_();
  kiv_bug();
}

// Without this, a coroutine that waits inside a catch block would rethrow another's exception.
void Fiber::swap_exception_state() {
  std::swap(parked_exceptions_, *reinterpret_cast<ExceptionState*>(abi::__cxa_get_globals()));
}

}  // namespace kiv
