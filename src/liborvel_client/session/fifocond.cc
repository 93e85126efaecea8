#include "liborvel_client/session/fifocond.h"

#include "libkiv_io/bug.h"

void kiv_co_fifocond_signal(kiv_co_fifocond& fifocond) {
  KIV_ASSERT(kiv_co_mutex_is_locked(fifocond.mutex));
  kiv_co_fifocond_waiter* first = cd_list_first(&fifocond.waiters, &kiv_co_fifocond_waiter::link_);
  if (first) kiv_co_cond_signal(first->turn_);
}

kiv_co_fifocond_waiter::kiv_co_fifocond_waiter(kiv_co_fifocond& fifocond)
    : fifocond_(fifocond), turn_(fifocond.mutex) {
  fifocond_.mutex.lock();
}

kiv_co_fifocond_waiter::~kiv_co_fifocond_waiter() {
  const bool had_the_turn = is_first();
  cd_list_del_init(&link_);
  if (had_the_turn) kiv_co_fifocond_signal(fifocond_);
  fifocond_.mutex.unlock();
}

void kiv_co_fifocond_waiter::wait() {
  if (enqueue_as_first()) return;
  do {
    kiv_co_cond_wait(turn_);
  } while (!is_first());
}

kiv_sys_result kiv_co_fifocond_waiter::wait_cancelable() {
  if (enqueue_as_first()) return KIV_OK;
  kiv_sys_result result;
  do {
    result = kiv_co_cond_wait_cancelable(turn_);
  } while (result.ok() && !is_first());
  return result;
}

bool kiv_co_fifocond_waiter::enqueue_as_first() {
  if (!cd_list_empty(&link_)) return false;
  cd_list_add_tail(&link_, &fifocond_.waiters);
  return is_first();
}
