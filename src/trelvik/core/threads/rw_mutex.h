#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <vector>

#include "trelvik/core/non_copyable.h"
#include "trelvik/core/threads/thread_id.h"

namespace Common {

// A lock for many readers or one writer. It is recursive: a thread may read again, write again,
// read while it writes, and write while it is the only reader; each lock needs its own release.
// Readers are admitted while writers wait. Two readers that both ask to write wait for ever.
class RWMutex : NonCopyable {
 public:
  RWMutex() = default;
  ~RWMutex();

  void LockForReading();
  // Another thread than the taker may release a read lock. With none held, this is an assertion
  // and changes nothing.
  void UnlockAfterReading();

  void LockForWriting();
  void UnlockAfterWriting();

 private:
  bool MayRead(ThreadId thread) const;
  bool MayWrite(ThreadId thread) const;
  void AwaitRelease(std::unique_lock<std::mutex>& lock);

  std::mutex mutex_;
  std::condition_variable released_;
  ThreadId writer_ = 0;
  int64_t recursion_count_ = 0;
  int64_t reader_count_ = 0;
  int64_t wait_count_ = 0;
  // The taker of each read lock. A lock released by another thread leaves its entry behind until
  // the last reader has gone, since nobody can tell whose it was.
  std::vector<ThreadId> readers_;
};

// Holds a read lock until the scope ends.
class [[nodiscard]] ReadGuard : NonCopyable {
 public:
  explicit ReadGuard(RWMutex& mutex) : mutex_(mutex) { mutex_.LockForReading(); }
  ~ReadGuard() { mutex_.UnlockAfterReading(); }

 private:
  RWMutex& mutex_;
};

// Holds the write lock until the scope ends.
class [[nodiscard]] WriteGuard : NonCopyable {
 public:
  explicit WriteGuard(RWMutex& mutex) : mutex_(mutex) { mutex_.LockForWriting(); }
  ~WriteGuard() { mutex_.UnlockAfterWriting(); }

 private:
  RWMutex& mutex_;
};

}  // namespace Common
