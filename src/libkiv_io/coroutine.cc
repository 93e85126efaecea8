#include "libkiv_io/coroutine.h"

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "libkiv_io/internal/event_loop.h"
#include "libkiv_io/internal/fiber.h"
#include "libkiv_io/internal/process_state.h"

namespace {

kiv_sys_result await_end(const kiv_co_ref& coroutine, const kiv::Wait& wait) {
  if (kiv_co_is_done(coroutine)) return KIV_OK;
  KIV_ASSERT(coroutine.get() != kiv_current_co());
  return kiv::suspend(&coroutine->joiners, wait);
}

}  // namespace

kiv_coroutine* kiv_co_get(kiv_coroutine* coroutine) {
  if (coroutine) coroutine->references.fetch_add(1, std::memory_order_relaxed);
  return coroutine;
}

void kiv_co_put(kiv_coroutine* coroutine) {
  if (coroutine && --coroutine->references == 0) delete coroutine;
}

kiv_co_ref kiv_co_create(kiv_context* context, std::function<int()> body) {
  KIV_ASSERT(kiv::this_thread.is_loop && kiv::this_thread.process);
  // The first reference is the scheduler's, until the body has returned.
  auto* coroutine = new kiv_coroutine;
  coroutine->process = kiv::this_thread.process;
  coroutine->context = kiv_context_ref(context);
  coroutine->body = std::move(body);
  coroutine->process->state->add(*coroutine);
  kiv::loop().scheduler.make_ready(*coroutine);
  return kiv_co_ref(coroutine);
}

kiv_coroutine* kiv_current_co() { return kiv::this_thread.coroutine; }

void kiv_co_set_name(kiv_coroutine& coroutine, const char* format, ...) {
  coroutine.name = KIV_FORMAT_ARGUMENTS(format);
}

bool kiv_co_is_done(const kiv_co_ref& coroutine) { return !coroutine || coroutine->done; }

int kiv_co_join(const kiv_co_ref& coroutine) {
  const kiv_co_ref held(coroutine.get());
  static_cast<void>(await_end(held, {}));
  return held ? held->result : 0;
}

kiv_sys_result kiv_co_join_timeout(const kiv_co_ref& coroutine, std::uint32_t ms) {
  return await_end(coroutine, {.ms = ms});
}

void kiv_co_schedule() {
  kiv_coroutine& self = kiv::running();
  kiv::loop().scheduler.make_ready(self);
  self.fiber->suspend();
}

void kiv_co_sleep(std::uint32_t ms) { static_cast<void>(kiv::suspend(nullptr, {.ms = ms})); }

void kiv_co_wait() { static_cast<void>(kiv_co_io_wait(KIV_NO_TIMEOUT)); }

kiv_sys_result kiv_co_io_wait(std::uint32_t ms) {
  return kiv::suspend(nullptr, {.ms = ms, .wakeable = true});
}

kiv_sys_result kiv_co_io_wait_cancelable(std::uint32_t ms) {
  return kiv::suspend(nullptr, {.ms = ms, .cancelable = true, .wakeable = true});
}

void kiv_co_wakeup(kiv_coroutine& coroutine) {
  if (coroutine.wait && coroutine.wait->wakeable) kiv::wake(coroutine);
}
