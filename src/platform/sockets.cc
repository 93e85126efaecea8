#include "platform/sockets.h"

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <linux/sockios.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>

namespace Platform {
namespace {

// All zero if the host does not tell.
tcp_info GetTcpInfo(int socket) {
  tcp_info info{};
  socklen_t size = sizeof info;
  return getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 ? info : tcp_info();
}

bool HasDataToSend(int socket) {
  int size = 0;
  return ioctl(socket, SIOCOUTQ, &size) == 0 && size > 0;
}

}  // namespace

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

bool ProbeWhenIdle(int socket, std::chrono::milliseconds silence) {
  constexpr int kProbes = 3;
  const auto set = [socket](int level, int option, int value) {
    return setsockopt(socket, level, option, &value, sizeof value) == 0;
  };
  const auto seconds = static_cast<int>(silence.count() / 1000);
  return set(IPPROTO_TCP, TCP_KEEPIDLE, std::max(seconds / 2, 1)) &&
         set(IPPROTO_TCP, TCP_KEEPINTVL, std::max(seconds / 2 / kProbes, 1)) &&
         set(IPPROTO_TCP, TCP_KEEPCNT, kProbes) && set(SOL_SOCKET, SO_KEEPALIVE, 1);
}

std::chrono::milliseconds UnansweredFor(int socket) {
  const tcp_info info = GetTcpInfo(socket);
  if (info.tcpi_state == TCP_CLOSE_WAIT && HasDataToSend(socket))
    return std::chrono::milliseconds(info.tcpi_last_data_sent);
  const uint32_t silence = std::min(info.tcpi_last_data_recv, info.tcpi_last_ack_recv);
  // A full peer answers each repetition without taking the data, and the next comes much later.
  const bool is_data_unanswered = info.tcpi_unacked > 0 && info.tcpi_last_data_sent < silence;
  return std::chrono::milliseconds(is_data_unanswered || info.tcpi_probes > 0 ? silence : 0);
}

std::chrono::milliseconds NoDataFor(int socket) {
  return std::chrono::milliseconds(GetTcpInfo(socket).tcpi_last_data_recv);
}

std::optional<uid_t> PeerUser(int socket) {
  ucred peer{};
  socklen_t size = sizeof peer;
  if (getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0) return std::nullopt;
  return peer.uid;
}

std::optional<uid_t> DatagramSenderUser(const sockaddr_in& sender, const sockaddr_in& receiver) {
  struct {
    nlmsghdr Header;
    inet_diag_req_v2 Body;
  } query{};
  query.Header = {
      .nlmsg_len = sizeof query, .nlmsg_type = SOCK_DIAG_BY_FAMILY, .nlmsg_flags = NLM_F_REQUEST};
  query.Body.sdiag_family = AF_INET;
  query.Body.sdiag_protocol = IPPROTO_UDP;
  // The host finds the socket that an answer would reach.
  query.Body.id = {.idiag_sport = receiver.sin_port,
                   .idiag_dport = sender.sin_port,
                   .idiag_src = {receiver.sin_addr.s_addr},
                   .idiag_dst = {sender.sin_addr.s_addr},
                   .idiag_cookie = {INET_DIAG_NOCOOKIE, INET_DIAG_NOCOOKIE}};
  struct {
    nlmsghdr Header;
    inet_diag_msg Body;
  } answer{};
  const UniqueFd host = OpenSocket(AF_NETLINK, SOCK_DGRAM, NETLINK_SOCK_DIAG);
  if (!host || send(host.Get(), &query, sizeof query, 0) < 0 ||
      recv(host.Get(), &answer, sizeof answer, MSG_DONTWAIT) != sizeof answer ||
      answer.Header.nlmsg_type != SOCK_DIAG_BY_FAMILY) {
    return std::nullopt;
  }
  const inet_diag_sockid& bound = answer.Body.id;
  if (bound.idiag_src[0] != INADDR_ANY || bound.idiag_if != 0) return std::nullopt;
  // A socket that is being closed has lost its inode, and older hosts then call it root's.
  if (answer.Body.idiag_inode == 0) return std::nullopt;
  return answer.Body.idiag_uid;
}

}  // namespace Platform
