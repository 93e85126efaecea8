#include "trelvik/network/sockets/stream_socket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace Network {

bool StreamSocket::SetNoSendDelay(bool on) {
  return socket_.SetOption(IPPROTO_TCP, TCP_NODELAY, on);
}

bool StreamSocket::EnableKeepAlive() { return socket_.SetOption(SOL_SOCKET, SO_KEEPALIVE, 1); }

void StreamSocket::Shutdown() {
  if (socket_.IsValid()) shutdown(socket_.Descriptor(), SHUT_WR);
}

void StreamSocket::Serialize(std::vector<uint8_t>& bytes, SocketDescriptor& descriptor) {
  bytes = {static_cast<uint8_t>(GetType())};
  descriptor = socket_.Release();
}

}  // namespace Network
