#include "trelvik/logging/host/udp_socket.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <utility>

#include "platform/sockets.h"
#include "trelvik/core/threads/per_process.h"

namespace Logging {
namespace {

constexpr size_t kMaxDatagramSize = 65536;

// The ports of this process's sockets, which are so known also where the host cannot tell.
class OwnPorts {
 public:
  void Set(uint16_t port, bool own) { owners_[port] = own ? Us() : 0; }
  bool Contain(uint16_t port) const { return owners_[port] == Us(); }

 private:
  // A forked child has none of its parent's sockets.
  static uint32_t Us() { return Common::ForkCount + 1; }

  std::array<std::atomic<uint32_t>, UINT16_MAX + 1> owners_{};
};

constinit OwnPorts own_ports;

sockaddr_in ToSocketAddress(UdpAddress address) {
  sockaddr_in result{};
  result.sin_family = AF_INET;
  result.sin_addr.s_addr = address.Host;
  result.sin_port = htons(address.Port);
  return result;
}

}  // namespace

UdpAddress UdpAddress::Loopback(uint16_t port) { return {htonl(INADDR_LOOPBACK), port}; }

UdpAddress UdpAddress::Parse(const std::string& host, uint16_t port) {
  return {inet_addr(host.c_str()), port};
}

bool UdpAddress::IsLoopback() const { return ntohl(Host) >> 24 == IN_LOOPBACKNET; }

uint16_t UDPSocket::Bind(PortRange ports) {
  Platform::UniqueFd fd = Platform::OpenNonBlockingSocket(AF_INET, SOCK_DGRAM);
  if (!fd) return 0;
  for (uint16_t port = ports.Min; port < ports.Max; ++port) {
    const sockaddr_in address = ToSocketAddress({INADDR_ANY, port});
    if (bind(fd.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) continue;
    Close();
    fd_ = std::move(fd);
    own_ports.Set(port, true);
    return port_ = port;
  }
  return 0;
}

void UDPSocket::Close() {
  own_ports.Set(std::exchange(port_, 0), false);
  fd_ = {};
}

bool UDPSocket::SendTo(UdpAddress receiver, std::string_view bytes) const {
  if (!receiver.IsLoopback()) return false;
  const sockaddr_in address = ToSocketAddress(receiver);
  return sendto(fd_.Get(), bytes.data(), bytes.size(), 0,
                reinterpret_cast<const sockaddr*>(&address), sizeof address) >= 0;
}

std::optional<UDPSocket::Datagram> UDPSocket::GetData() {
  buffer_.resize(kMaxDatagramSize);
  sockaddr_in sender{};
  socklen_t sender_size = sizeof sender;
  const ssize_t size = recvfrom(fd_.Get(), buffer_.data(), buffer_.size(), 0,
                                reinterpret_cast<sockaddr*>(&sender), &sender_size);
  const UdpAddress address{sender.sin_addr.s_addr, ntohs(sender.sin_port)};
  if (size < 0 || !address.IsLoopback()) return std::nullopt;
  return Datagram{{buffer_.data(), static_cast<size_t>(size)}, address};
}

bool UDPSocket::IsOwn(UdpAddress sender) { return own_ports.Contain(sender.Port); }

bool UDPSocket::Trusts(UdpAddress sender) const {
  if (IsOwn(sender)) return true;
  const std::optional<uid_t> user =
      Platform::DatagramSenderUser(ToSocketAddress(sender), ToSocketAddress(GetAddress()));
  return user == geteuid() || user == uid_t{0};
}

}  // namespace Logging
