// Locks between coroutines; event loop only. All are fair: they are handed to their waiters in the
// order of arrival. Unlocking never switches. coroutine.h explains the kinds of waits; a free lock
// is taken whatever the state of the context. `std::lock_guard`, `std::unique_lock` and
// `std::shared_lock` work with them.
#pragma once

#include <cstdint>

#include "libkiv_io/coroutine.h"
#include "libkiv_io/list.h"
#include "platform/export.h"

// Not recursive. Any coroutine may unlock it.
struct TRELVIK_EXPORT kiv_co_mutex {
  bool locked = false;
  cd_list waiters;

  void lock();
  bool try_lock();
  void unlock();
};

inline void kiv_co_mutex_lock(kiv_co_mutex& mutex) { mutex.lock(); }
inline void kiv_co_mutex_unlock(kiv_co_mutex& mutex) { mutex.unlock(); }
// The mutex is held only after KIV_OK; guard it then with `std::adopt_lock`.
TRELVIK_EXPORT kiv_sys_result kiv_co_mutex_lock_cancelable(kiv_co_mutex& mutex);
// True if anyone holds it.
inline bool kiv_co_mutex_is_locked(const kiv_co_mutex& mutex) { return mutex.locked; }

// A condition variable. Every wait needs the mutex held and returns holding it, also on failure.
struct kiv_co_cond {
  kiv_co_cond() = default;
  explicit kiv_co_cond(kiv_co_mutex& its_mutex) : mutex(&its_mutex) {}

  kiv_co_mutex* mutex = nullptr;
  cd_list waiters;
};

inline void kiv_co_cond_init(kiv_co_cond& condition, kiv_co_mutex& mutex) {
  condition.mutex = &mutex;
}
TRELVIK_EXPORT void kiv_co_cond_wait(kiv_co_cond& condition);
TRELVIK_EXPORT kiv_sys_result kiv_co_cond_wait_timeout(kiv_co_cond& condition, std::uint32_t ms);
TRELVIK_EXPORT kiv_sys_result kiv_co_cond_wait_cancelable(kiv_co_cond& condition);
// Wakes the first waiter, if any.
TRELVIK_EXPORT void kiv_co_cond_signal(kiv_co_cond& condition);
TRELVIK_EXPORT void kiv_co_cond_broadcast(kiv_co_cond& condition);

// A counting semaphore.
struct kiv_co_sem {
  explicit kiv_co_sem(std::uint32_t permits = 0) : count(permits) {}

  std::uint32_t count;
  cd_list waiters;
};

inline void kiv_co_sem_init(kiv_co_sem& semaphore, std::uint32_t count) { semaphore.count = count; }
TRELVIK_EXPORT void kiv_co_sem_get(kiv_co_sem& semaphore);
TRELVIK_EXPORT kiv_sys_result kiv_co_sem_get_timeout(kiv_co_sem& semaphore, std::uint32_t ms);
TRELVIK_EXPORT kiv_sys_result kiv_co_sem_get_cancelable(kiv_co_sem& semaphore);
TRELVIK_EXPORT void kiv_co_sem_put(kiv_co_sem& semaphore);

// Many readers or one writer; a reader that comes after a waiting writer waits behind it. Not
// tied to a coroutine: one may lock and another unlock.
struct TRELVIK_EXPORT kiv_co_rwlock {
  std::uint32_t readers = 0;
  bool writer = false;
  cd_list waiters;

  void lock();
  void unlock();
  void lock_shared();
  void unlock_shared();
};

inline void kiv_co_read_lock(kiv_co_rwlock& lock) { lock.lock_shared(); }
inline void kiv_co_read_unlock(kiv_co_rwlock& lock) { lock.unlock_shared(); }
inline void kiv_co_write_lock(kiv_co_rwlock& lock) { lock.lock(); }
inline void kiv_co_write_unlock(kiv_co_rwlock& lock) { lock.unlock(); }
inline bool kiv_co_is_read_locked(const kiv_co_rwlock& lock) { return lock.readers != 0; }
inline bool kiv_co_is_write_locked(const kiv_co_rwlock& lock) { return lock.writer; }
