#pragma once

#include <string_view>

#include "trelvik/core/non_copyable.h"
#include "trelvik/logging/host/udp_socket.h"

namespace Logging {

// The other end of gates: it delivers their events and tells them this process's channels. While
// it lives, the manager's trace redirector leads to it. For the worker thread.
class Receiver : Common::NonCopyable {
 public:
  explicit Receiver(PortRange ports);
  ~Receiver();

  // -1 when no port was free.
  int GetHandle() const { return socket_.GetHandle(); }

  // Serves one datagram, which may hold several packets and any amount of rubbish. That of
  // another user is dropped.
  void ConsumeInput();

 private:
  // Returns how many bytes it has used up: at least one.
  size_t PacketReceived(UdpAddress sender, std::string_view bytes);
  void SendChannelList(UdpAddress sender);

  UDPSocket socket_;
};

}  // namespace Logging
