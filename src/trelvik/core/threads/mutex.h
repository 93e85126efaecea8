#pragma once

#include <pthread.h>

#include "trelvik/core/non_copyable.h"
#include "trelvik/core/threads/lock_guard.h"

// A recursive lock: its owner may lock it again, and each Lock needs its own Unlock. Hold it with
// a Common::LockGuard. In static storage, use Common::StaticMutex.
class Mutex : Common::NonCopyable {
 public:
  Mutex();
  ~Mutex();

  void Lock();
  // From a thread that does not own the lock, this is an assertion and changes nothing.
  void Unlock();

 private:
  pthread_mutex_t mutex_{};
};
