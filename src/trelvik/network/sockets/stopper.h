#pragma once

#include <atomic>

#include "platform/unique_fd.h"

namespace Network {

// Lets other threads end one thread's wait for a socket: the wait also watches a pipe.
class SocketStopper {
 public:
  enum class SelectMode { Read, Write };
  enum class Result { Ready, Stopped, Woken, Failed };

  // Throws kCannotCreatePipe.
  SocketStopper();

  // Waits without a time limit. A Stop or Wake holds until a wait has seen it.
  Result Select(int descriptor, SelectMode mode);

  void Stop() { Signal(true); }
  // Also takes back a Stop that no wait has seen.
  void Wake() { Signal(false); }

 private:
  void Signal(bool stop);
  void Drain();

  std::atomic<bool> stop_ = false;
  Platform::UniqueFd read_end_;
  Platform::UniqueFd write_end_;
};

// The stoppers of both directions of one connection.
class ConnectionStopper {
 public:
  // Waits for the socket; true when the caller may repeat its system call.
  bool Select(int descriptor, SocketStopper::SelectMode mode);

  // Fails one wait in each direction. For any thread.
  void Cancel();

  // From now on no wait for writing succeeds. Readers are woken, but may take what has arrived.
  void OnError();

 private:
  std::atomic<bool> failed_ = false;
  SocketStopper write_stopper_;
  SocketStopper read_stopper_;
};

}  // namespace Network
