#pragma once

#include <atomic>
#include <functional>
#include <mutex>

#include "trelvik/core/non_copyable.h"
#include "trelvik/core/threads/event.h"
#include "trelvik/core/threads/rw_mutex.h"

namespace Logging {

// The lock of the channel map, of which a process has one. Its writer may lock again in either way,
// and a reader may read again. Unlike a bare RWMutex it lets a writer in while other threads log
// without a pause.
//
// Taking it where that could only end in a deadlock throws std::logic_error: on a channel's thread,
// and for writing while the thread reads.
class MapLock {
 public:
  class [[nodiscard]] Reading : Common::NonCopyable {
   public:
    explicit Reading(MapLock& lock) : lock_(lock) { lock_.BeginReading(); }
    ~Reading() { lock_.EndReading(); }

    // Gives the read lock up for the time of a change under the write lock. Does nothing when an
    // outer scope of this thread reads too.
    void Interrupt(const std::function<void()>& change);

   private:
    MapLock& lock_;
  };

  class [[nodiscard]] Writing : Common::NonCopyable {
   public:
    explicit Writing(MapLock& lock);
    ~Writing();

   private:
    MapLock& lock_;
  };

  static bool IsHeldByThisThread();

  // Whether the map is being changed. For a forked child, who cannot wait for its parent's lock.
  bool IsHeldForWriting() const { return is_written_; }

 private:
  void BeginReading();
  void EndReading();
  void WaitForReaders();

  Common::RWMutex mutex_;
  std::mutex next_writer_;
  std::atomic<bool> writer_waits_ = false;
  std::atomic<bool> is_written_ = false;
  Event writer_admitted_{/*manual_reset=*/true, /*signalled=*/true};
};

}  // namespace Logging
