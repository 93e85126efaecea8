#include "trelvik/core/threads/rw_mutex.h"

#include <algorithm>

#include "trelvik/core/debug/assertion.h"

// Assertions are raised only after mutex_ has been released: they are sent to logging, which may be
// the very owner of this lock.

namespace Common {

RWMutex::~RWMutex() { SAFE_ASSERT(writer_ == 0 && recursion_count_ == 0 && wait_count_ == 0); }

void RWMutex::LockForReading() {
  const ThreadId self = GetCurrentThreadId();
  std::unique_lock lock(mutex_);
  while (!MayRead(self)) AwaitRelease(lock);
  readers_.push_back(self);
  ++reader_count_;
}

void RWMutex::UnlockAfterReading() {
  const ThreadId self = GetCurrentThreadId();
  std::unique_lock lock(mutex_);
  const bool held_for_reading = reader_count_ > 0;
  const bool no_other_writer = MayRead(self);
  if (held_for_reading) {
    const auto entry = std::find(readers_.begin(), readers_.end(), self);
    if (entry != readers_.end()) readers_.erase(entry);
    if (--reader_count_ == 0) readers_.clear();
    released_.notify_all();
  }
  lock.unlock();
  SAFE_ASSERT(held_for_reading && no_other_writer);
}

void RWMutex::LockForWriting() {
  const ThreadId self = GetCurrentThreadId();
  std::unique_lock lock(mutex_);
  while (!MayWrite(self)) AwaitRelease(lock);
  writer_ = self;
  ++recursion_count_;
}

void RWMutex::UnlockAfterWriting() {
  std::unique_lock lock(mutex_);
  const bool no_other_writer = MayRead(GetCurrentThreadId());
  if (recursion_count_ > 0 && --recursion_count_ == 0) {
    writer_ = 0;
    released_.notify_all();
  }
  lock.unlock();
  SAFE_ASSERT(no_other_writer);
}

bool RWMutex::MayRead(ThreadId thread) const { return writer_ == 0 || writer_ == thread; }

bool RWMutex::MayWrite(ThreadId thread) const {
  if (writer_ != 0) return writer_ == thread;
  return std::all_of(readers_.begin(), readers_.end(),
                     [thread](ThreadId reader) { return reader == thread; });
}

void RWMutex::AwaitRelease(std::unique_lock<std::mutex>& lock) {
  ++wait_count_;
  released_.wait(lock);
  --wait_count_;
}

}  // namespace Common
