#include "platform/sockets.h"

#include <sys/socket.h>

namespace Platform {

UniqueFd OpenNonBlockingSocket(int domain, int type) {
  return UniqueFd(socket(domain, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
}

UniqueFd AcceptNonBlocking(int listener) {
  return UniqueFd(accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
}

ssize_t SendWithoutSignal(int socket, std::string_view bytes) {
  return send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
}

std::optional<uid_t> PeerUser(int socket) {
  ucred peer{};
  socklen_t size = sizeof peer;
  if (getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0) return std::nullopt;
  return peer.uid;
}

}  // namespace Platform
