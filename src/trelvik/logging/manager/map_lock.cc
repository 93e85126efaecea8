#include "trelvik/logging/manager/map_lock.h"

#include <stdexcept>

#include "trelvik/logging/host/threads.h"

namespace Logging {
namespace {

// How long a new reader stands back for a waiting writer. Not for ever: the readers that the writer
// waits for may themselves be waiting for the new one, as a gate does for the worker thread.
constexpr uint32_t kPatienceMilliseconds = 100;

thread_local int read_depth = 0;
thread_local int write_depth = 0;

void RefuseChannelThread() {
  if (OnChannelThread()) throw std::logic_error("a channel's thread asked for the channel map");
}

}  // namespace

bool MapLock::IsHeldByThisThread() { return read_depth > 0 || write_depth > 0; }

void MapLock::BeginReading() {
  RefuseChannelThread();
  if (writer_waits_ && !IsHeldByThisThread()) writer_admitted_.Wait(kPatienceMilliseconds);
  mutex_.LockForReading();
  ++read_depth;
}

void MapLock::EndReading() {
  --read_depth;
  mutex_.UnlockAfterReading();
}

void MapLock::WaitForReaders() {
  const std::lock_guard turn(next_writer_);
  writer_admitted_.Reset();
  writer_waits_ = true;
  mutex_.LockForWriting();
  writer_waits_ = false;
  writer_admitted_.Set();
}

void MapLock::Reading::Interrupt(const std::function<void()>& change) {
  if (read_depth > 1) return;
  struct Pause {
    explicit Pause(MapLock& lock) : Lock(lock) { Lock.EndReading(); }
    ~Pause() { Lock.BeginReading(); }
    MapLock& Lock;
  } const pause(lock_);
  const Writing writing(lock_);
  change();
}

MapLock::Writing::Writing(MapLock& lock) : lock_(lock) {
  RefuseChannelThread();
  if (read_depth > 0) throw std::logic_error("channels were changed during a delivery");
  if (write_depth == 0) {
    lock_.WaitForReaders();
  } else {
    lock_.mutex_.LockForWriting();
  }
  ++write_depth;
  lock_.is_written_ = true;
}

MapLock::Writing::~Writing() {
  if (--write_depth == 0) lock_.is_written_ = false;
  lock_.mutex_.UnlockAfterWriting();
}

}  // namespace Logging
