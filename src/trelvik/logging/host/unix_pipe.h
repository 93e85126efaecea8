// Local stream sockets. The one called "name" is the file /tmp/name.socket.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/unique_fd.h"
#include "trelvik/core/non_copyable.h"
#include "trelvik/core/process/litter.h"
#include "trelvik/logging/host/private_fd.h"
#include "trelvik/logging/host/waitable_objects.h"

namespace Logging {

// One connection. Nothing on it goes on past its deadline, or once `interrupt` is readable.
class Pipe {
 public:
  Pipe(Platform::UniqueFd socket, Deadline deadline, int interrupt = -1);

  // Keeps trying until the deadline, which then holds for the connection too.
  static std::optional<Pipe> Connect(std::string_view name, Deadline deadline);

  // What one read delivers, `limit` bytes at most. Empty when the peer has left or time is up.
  std::string Receive(size_t limit);
  // False unless all was sent.
  bool Send(std::string_view bytes);

 private:
  bool WaitFor(short events) const;

  Platform::UniqueFd socket_;
  Deadline deadline_;
  int interrupt_;
};

// A listening socket for this process's own user and root. Its file lasts as long as the object.
class UnixPipe : Common::NonCopyable {
 public:
  // Replaces the socket file that a dead process has left, and nothing else.
  explicit UnixPipe(std::string_view name);
  ~UnixPipe();

  static std::string PathOf(std::string_view name);

  // -1 when the socket could not be set up.
  int GetHandle() const { return listener_.Get(); }

  // The pending connection; none when accepting fails or a stranger has been turned away.
  Platform::UniqueFd Accept();

 private:
  std::string path_;
  PrivateFd listener_;
  std::optional<Common::Litter> litter_;
};

}  // namespace Logging
