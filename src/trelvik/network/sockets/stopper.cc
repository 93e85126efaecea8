#include "trelvik/network/sockets/stopper.h"

#include <unistd.h>

#include <cerrno>

#include "platform/descriptors.h"
#include "trelvik/core/debug/trace.h"
#include "trelvik/core/error.h"
#include "trelvik/network/errors.h"
#include "trelvik/network/sockets/wait.h"

namespace Network {
namespace {

constexpr short kReadable = POLLIN | POLLPRI;
constexpr short kWritable = POLLOUT;

}  // namespace

SocketStopper::SocketStopper() {
  int ends[2];
  if (!Platform::MakeNonBlockingPipe(ends)) {
    const int number = errno;
    throw Common::Error(LINE_TAG, kCannotCreatePipe).AddPosixError(LINE_TAG, number);
  }
  read_end_.Reset(ends[0]);
  write_end_.Reset(ends[1]);
}

SocketStopper::Result SocketStopper::Select(int descriptor, SelectMode mode) {
  pollfd entries[] = {{read_end_.Get(), kReadable, 0},
                      {descriptor, mode == SelectMode::Write ? kWritable : kReadable, 0}};
  if (!WaitForEvents(entries)) {
    Common::Event(Common::EventLevel::Debug, kErrorModule, kPollFailed.Value(), "poll() failed.");
    return Result::Failed;
  }
  if ((entries[0].revents & kReadable) == 0) return Result::Ready;
  Drain();
  return stop_.exchange(false) ? Result::Stopped : Result::Woken;
}

void SocketStopper::Signal(bool stop) {
  stop_ = stop;
  // The write fails only when the pipe is full, and then the waiter wakes all the same.
  const char byte = 0;
  [[maybe_unused]] const ssize_t written = write(write_end_.Get(), &byte, sizeof byte);
}

void SocketStopper::Drain() {
  char bytes[32];
  while (read(read_end_.Get(), bytes, sizeof bytes) == sizeof bytes) {
  }
}

bool ConnectionStopper::Select(int descriptor, SocketStopper::SelectMode mode) {
  const bool writing = mode == SocketStopper::SelectMode::Write;
  if (writing && failed_) return false;

  const SocketStopper::Result result =
      (writing ? write_stopper_ : read_stopper_).Select(descriptor, mode);
  if (result == SocketStopper::Result::Stopped) return false;
  if (result == SocketStopper::Result::Failed) {
    OnError();
    return false;
  }
  return !(writing && failed_);
}

void ConnectionStopper::Cancel() {
  write_stopper_.Stop();
  read_stopper_.Stop();
}

void ConnectionStopper::OnError() {
  failed_ = true;
  write_stopper_.Wake();
  read_stopper_.Wake();
}

}  // namespace Network
