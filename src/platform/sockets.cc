#include "platform/sockets.h"

#include <sys/socket.h>

namespace Platform {

UniqueFd OpenSocket(int domain, int type, int protocol) {
  return UniqueFd(socket(domain, type | SOCK_CLOEXEC, protocol));
}

UniqueFd OpenNonBlockingSocket(int domain, int type) {
  return OpenSocket(domain, type | SOCK_NONBLOCK, 0);
}

UniqueFd AcceptNonBlocking(int listener) {
  return UniqueFd(accept4(listener, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
}

ssize_t SendWithoutSignal(int socket, std::string_view bytes) {
  return send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
}

ssize_t SendWithoutSignal(int socket, std::span<iovec> parts) {
  msghdr message{};
  message.msg_iov = parts.data();
  message.msg_iovlen = parts.size();
  return sendmsg(socket, &message, MSG_NOSIGNAL);
}

std::optional<uid_t> PeerUser(int socket) {
  ucred peer{};
  socklen_t size = sizeof peer;
  if (getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0) return std::nullopt;
  return peer.uid;
}

}  // namespace Platform
