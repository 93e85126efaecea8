#include "libkiv_io/waits.h"

#include "libkiv_io/bug.h"
#include "libkiv_io/internal/scheduler.h"

namespace {

kiv_sys_result sleep_on(kiv_co_waitqueue& queue, std::uint32_t ms, bool cancelable) {
  kiv_co_waitqueue_add(queue);
  const kiv_sys_result result = kiv::suspend(nullptr, {ms, cancelable, /*wakeable=*/true});
  kiv_co_waitqueue_remove();
  return result;
}

kiv_sys_result await_signal(kiv_co_event& event, const kiv::Wait& wait) {
  return event.signaled ? KIV_OK : kiv::suspend(&event.waiters, wait);
}

kiv_sys_result await_zero(kiv_co_waitgroup& group, const kiv::Wait& wait) {
  return group.count == 0 ? KIV_OK : kiv::suspend(&group.waiters, wait);
}

}  // namespace

void kiv_co_waitqueue_wait(kiv_co_waitqueue& queue) {
  static_cast<void>(kiv_co_io_wait_wq(queue, KIV_NO_TIMEOUT));
}

kiv_sys_result kiv_co_io_wait_wq(kiv_co_waitqueue& queue, std::uint32_t ms) {
  return sleep_on(queue, ms, /*cancelable=*/false);
}

kiv_sys_result kiv_co_io_wait_cancelable_wq(kiv_co_waitqueue& queue, std::uint32_t ms) {
  return sleep_on(queue, ms, /*cancelable=*/true);
}

void kiv_co_waitqueue_wakeup_all(kiv_co_waitqueue& queue) {
  for (kiv_coroutine& waiter : cd_list_items(&queue.waiters, &kiv_coroutine::queue_link)) {
    cd_list_del_init(&waiter.queue_link);
    kiv_co_wakeup(waiter);
  }
}

void kiv_co_waitqueue_add(kiv_co_waitqueue& queue) {
  cd_list_move_tail(&kiv::running().queue_link, &queue.waiters);
}

void kiv_co_waitqueue_remove() { cd_list_del_init(&kiv::running().queue_link); }

void kiv_co_event_signal(kiv_co_event& event) {
  event.signaled = true;
  kiv::wake_all(event.waiters);
}

void kiv_co_event_wait(kiv_co_event& event) { static_cast<void>(await_signal(event, {})); }

kiv_sys_result kiv_co_event_wait_timeout(kiv_co_event& event, std::uint32_t ms) {
  return await_signal(event, {.ms = ms});
}

kiv_sys_result kiv_co_event_wait_cancelable(kiv_co_event& event) {
  return await_signal(event, {.cancelable = true});
}

void kiv_co_waitgroup_add(kiv_co_waitgroup& group, int change) {
  group.count += change;
  KIV_ASSERT(group.count >= 0);
  if (group.count == 0) kiv::wake_all(group.waiters);
}

void kiv_co_waitgroup_wait(kiv_co_waitgroup& group) { static_cast<void>(await_zero(group, {})); }

kiv_sys_result kiv_co_waitgroup_wait_timeout(kiv_co_waitgroup& group, std::uint32_t ms) {
  return await_zero(group, {.ms = ms});
}
