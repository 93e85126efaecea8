#include "libkiv_io/internal/scheduler.h"

#include <exception>

#include "libkiv_io/bug.h"
#include "libkiv_io/internal/context_record.h"
#include "libkiv_io/internal/event_loop.h"
#include "libkiv_io/internal/fiber.h"
#include "libkiv_io/internal/process_state.h"

namespace kiv {
namespace {

void run_body(kiv_coroutine& coroutine) {
  try {
    coroutine.result = coroutine.body();
  } catch (const std::exception& exception) {
    kiv_fatal("an exception left a coroutine: %s", exception.what());
  } catch (...) {
    kiv_fatal("an exception left a coroutine");
  }
  // Still inside the coroutine, because the destructors of what the body captured may wait.
  coroutine.body = nullptr;
  coroutine.context.reset();
  coroutine.done = true;
}

// A fiber serves one coroutine after the other.
void serve_coroutines() {
  for (;;) {
    kiv_coroutine& coroutine = running();
    run_body(coroutine);
    coroutine.fiber->suspend();
  }
}

}  // namespace

Scheduler::Scheduler() = default;
Scheduler::~Scheduler() = default;

void Scheduler::run_ready() {
  cd_list batch;
  cd_list_splice(&ready_, &batch);
  while (kiv_coroutine* coroutine = cd_list_first(&batch, &kiv_coroutine::turn_link)) {
    cd_list_del_init(&coroutine->turn_link);
    run(*coroutine);
  }
}

void Scheduler::run(kiv_coroutine& coroutine) {
  // After `fork`: it goes on in the parent. Here it would do the same work on the same files again.
  if (coroutine.generation != forks) return;
  if (!coroutine.fiber) coroutine.fiber = take_fiber();
  this_thread.process = coroutine.process;
  this_thread.coroutine = &coroutine;
  coroutine.fiber->resume();
  this_thread.process = nullptr;
  this_thread.coroutine = nullptr;
  if (!coroutine.done) return;

  idle_fibers_.push_back(std::exchange(coroutine.fiber, nullptr));
  wake_all(coroutine.joiners);
  coroutine.process->state->remove(coroutine);
  kiv_co_put(&coroutine);
}

Fiber* Scheduler::take_fiber() {
  if (idle_fibers_.empty())
    return fibers_.emplace_back(std::make_unique<Fiber>(serve_coroutines)).get();
  Fiber* fiber = idle_fibers_.back();
  idle_fibers_.pop_back();
  return fiber;
}

void Scheduler::free_stacks() {
  KIV_ASSERT(idle_fibers_.size() == fibers_.size());
  idle_fibers_.clear();
  fibers_.clear();
}

kiv_coroutine& running() {
  if (!this_thread.coroutine) kiv_fatal("only a coroutine can do this");
  return *this_thread.coroutine;
}

kiv_sys_result suspend(cd_list* waiters, const Wait& wait) {
  kiv_coroutine& self = running();
  if (wait.cancelable) {
    if (const kiv_sys_result state = kiv_co_ctx_state(); state.failed()) return state;
    if (self.context) cd_list_add_tail(&self.context_link, &self.context->waiters);
  }
  if (waiters) cd_list_add_tail(&self.turn_link, waiters);

  kiv_timer limit;
  if (wait.ms != KIV_NO_TIMEOUT) {
    init_timer(nullptr, limit, [&self] { wake(self, KIV_TIMED_OUT); });
    mod_timer(limit, wait.ms);
  }
  self.wait = &wait;
  self.fiber->suspend();
  return self.wait_result;
}

void wake(kiv_coroutine& coroutine, kiv_sys_result result) {
  KIV_ASSERT(this_thread.is_loop);
  if (!coroutine.wait) return;
  coroutine.wait = nullptr;
  coroutine.wait_result = result;
  cd_list_del_init(&coroutine.context_link);
  loop().scheduler.make_ready(coroutine);
}

bool wake_first(cd_list& waiters) {
  kiv_coroutine* first = cd_list_first(&waiters, &kiv_coroutine::turn_link);
  if (first) wake(*first);
  return first != nullptr;
}

void wake_all(cd_list& waiters) {
  for (kiv_coroutine& waiter : cd_list_items(&waiters, &kiv_coroutine::turn_link)) wake(waiter);
}

}  // namespace kiv
