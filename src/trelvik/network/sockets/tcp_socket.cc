#include "trelvik/network/sockets/tcp_socket.h"

#include <cerrno>

#include "trelvik/network/sockets/own_failure.h"
#include "trelvik/network/sockets/transfer.h"
#include "trelvik/network/sockets/wait.h"

namespace {

// 0 once the socket is connected, or an errno.
int AwaitConnection(const Socket& socket, uint32_t timeout_ms) {
  std::optional<std::chrono::milliseconds> limit;
  if (timeout_ms != 0) limit.emplace(timeout_ms);
  pollfd entries[] = {{socket.Descriptor(), POLLOUT, 0}};
  if (!Network::WaitForEvents(entries, limit)) return ETIMEDOUT;

  // A refused connection is "writable" too: only the socket's error tells how the attempt ended.
  int error = 0;
  socklen_t size = sizeof error;
  return getsockopt(socket.Descriptor(), SOL_SOCKET, SO_ERROR, &error, &size) == 0 ? error : errno;
}

// A connected, blocking socket, or none and the reason in `error`.
Socket TCPConnect(const Socket::Address& address, uint32_t timeout_ms, int& error) {
  error = EINVAL;
  if (address.Length == 0) return {};
  Socket socket = Socket::CreateSocket(address.Storage.ss_family, SOCK_STREAM, 0);
  error = errno;
  if (!socket.SetNonBlockingMode(true)) return {};
  error = connect(socket.Descriptor(), address.Raw(), address.Length) == 0 ? 0 : errno;
  error = error == EINPROGRESS ? Network::AsFailureOnTheWay(AwaitConnection(socket, timeout_ms))
                               : Network::AsOwnFailure(error);
  if (error != 0 || !socket.SetNonBlockingMode(false)) return {};
  return socket;
}

Socket ConnectToAny(const std::vector<Socket::Address>& addresses, uint32_t timeout_ms,
                    int& error) {
  for (const Socket::Address& address : addresses) {
    if (Socket socket = TCPConnect(address, timeout_ms, error); socket.IsValid()) return socket;
  }
  return {};
}

}  // namespace

TCPSocket::TCPSocket(const Socket::Address& address, uint32_t timeout_ms)
    : TCPSocket(std::vector{address}, timeout_ms) {}

TCPSocket::TCPSocket(const std::string& host, uint32_t port, uint32_t timeout_ms)
    : TCPSocket(ResolveAddress(host, port), timeout_ms) {}

TCPSocket::TCPSocket(const std::vector<Socket::Address>& addresses, uint32_t timeout_ms)
    : StreamSocket(Socket()) {
  GetSocket() = ConnectToAny(addresses, timeout_ms, connect_error_);
}

void TCPSocket::Close() {
  Shutdown();
  GetSocket().Close();
}

bool TCPSocket::Send(std::string_view first, std::string_view second, std::string_view third) {
  Network::Transfer transfer(first, second, third);
  return transfer.SendTo(GetSocket().Descriptor()) >= 0 && transfer.IsComplete();
}

size_t TCPSocket::Receive(std::span<char> first, std::span<char> second, Fill fill) {
  Network::Transfer transfer(first, second);
  transfer.ReceiveFrom(GetSocket().Descriptor(), fill == Fill::Whole ? MSG_WAITALL : 0);
  return transfer.BytesDone();
}
