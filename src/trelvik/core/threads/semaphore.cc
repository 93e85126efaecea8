#include "trelvik/core/threads/semaphore.h"

void Semaphore::Signal(uint32_t count) {
  const std::lock_guard lock(mutex_);
  granted_ += count;
  signalled_.notify_all();
}

void Semaphore::Wait() {
  std::unique_lock lock(mutex_);
  const uint64_t ticket = ++drawn_;
  signalled_.wait(lock, [&] { return granted_ >= ticket; });
}
