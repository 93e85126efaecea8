// A lock that has waiters is never free: it passes straight to the first of them, so that nobody
// can slip in before that one has had its turn.

#include "libkiv_io/locks.h"

#include "libkiv_io/bug.h"
#include "libkiv_io/internal/scheduler.h"

namespace {

kiv_sys_result await_signal(kiv_co_cond& condition, const kiv::Wait& wait) {
  KIV_ASSERT(condition.mutex);
  kiv_co_mutex& mutex = *condition.mutex;  // The condition may be gone once it has woken us.
  mutex.unlock();
  const kiv_sys_result result = kiv::suspend(&condition.waiters, wait);
  mutex.lock();
  return result;
}

kiv_sys_result take_permit(kiv_co_sem& semaphore, const kiv::Wait& wait) {
  if (semaphore.count == 0) return kiv::suspend(&semaphore.waiters, wait);
  --semaphore.count;
  return KIV_OK;
}

bool try_enter(kiv_co_rwlock& lock, bool as_writer) {
  if (lock.writer || (as_writer && lock.readers != 0)) return false;
  if (as_writer) {
    lock.writer = true;
  } else {
    ++lock.readers;
  }
  return true;
}

void enter(kiv_co_rwlock& lock, bool as_writer) {
  if (cd_list_empty(&lock.waiters) && try_enter(lock, as_writer)) return;
  kiv::running().wants_to_write = as_writer;
  kiv::suspend(&lock.waiters);
}

void admit_waiters(kiv_co_rwlock& lock) {
  for (kiv_coroutine& waiter : cd_list_items(&lock.waiters, &kiv_coroutine::turn_link)) {
    if (!try_enter(lock, waiter.wants_to_write)) return;
    kiv::wake(waiter);
  }
}

}  // namespace

void kiv_co_mutex::lock() {
  if (!try_lock()) kiv::suspend(&waiters);
}

bool kiv_co_mutex::try_lock() { return !std::exchange(locked, true); }

void kiv_co_mutex::unlock() {
  KIV_ASSERT(locked);
  locked = kiv::wake_first(waiters);
}

kiv_sys_result kiv_co_mutex_lock_cancelable(kiv_co_mutex& mutex) {
  return mutex.try_lock() ? KIV_OK : kiv::suspend(&mutex.waiters, {.cancelable = true});
}

void kiv_co_cond_wait(kiv_co_cond& condition) { static_cast<void>(await_signal(condition, {})); }

kiv_sys_result kiv_co_cond_wait_timeout(kiv_co_cond& condition, std::uint32_t ms) {
  return await_signal(condition, {.ms = ms});
}

kiv_sys_result kiv_co_cond_wait_cancelable(kiv_co_cond& condition) {
  return await_signal(condition, {.cancelable = true});
}

void kiv_co_cond_signal(kiv_co_cond& condition) { kiv::wake_first(condition.waiters); }
void kiv_co_cond_broadcast(kiv_co_cond& condition) { kiv::wake_all(condition.waiters); }

void kiv_co_sem_get(kiv_co_sem& semaphore) { static_cast<void>(take_permit(semaphore, {})); }

kiv_sys_result kiv_co_sem_get_timeout(kiv_co_sem& semaphore, std::uint32_t ms) {
  return take_permit(semaphore, {.ms = ms});
}

kiv_sys_result kiv_co_sem_get_cancelable(kiv_co_sem& semaphore) {
  return take_permit(semaphore, {.cancelable = true});
}

void kiv_co_sem_put(kiv_co_sem& semaphore) {
  if (!kiv::wake_first(semaphore.waiters)) ++semaphore.count;
}

void kiv_co_rwlock::lock() { enter(*this, /*as_writer=*/true); }
void kiv_co_rwlock::lock_shared() { enter(*this, /*as_writer=*/false); }

void kiv_co_rwlock::unlock() {
  KIV_ASSERT(writer);
  writer = false;
  admit_waiters(*this);
}

void kiv_co_rwlock::unlock_shared() {
  KIV_ASSERT(readers != 0);
  --readers;
  admit_waiters(*this);
}
