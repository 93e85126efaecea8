#include "trelvik/core/threads/mutex.h"

#include "trelvik/core/debug/assertion.h"

Mutex::Mutex() {
  pthread_mutexattr_t attributes;
  pthread_mutexattr_init(&attributes);
  pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
  pthread_mutex_init(&mutex_, &attributes);
  pthread_mutexattr_destroy(&attributes);
}

Mutex::~Mutex() { pthread_mutex_destroy(&mutex_); }

void Mutex::Lock() { pthread_mutex_lock(&mutex_); }

void Mutex::Unlock() {
  const int ret = pthread_mutex_unlock(&mutex_);
  SAFE_ASSERT(ret == 0 && "Probably unlock from non-owner thread!");
}
