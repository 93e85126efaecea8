#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "trelvik/core/non_copyable.h"
#include "trelvik/logging/host/private_fd.h"

namespace Logging {

// The ports Min <= port < Max.
struct PortRange {
  uint16_t Min = 24100;
  uint16_t Max = 24300;
};

struct UdpAddress {
  static UdpAddress Loopback(uint16_t port);
  // A host that is no IPv4 address gives an address to which nothing can be sent.
  static UdpAddress Parse(const std::string& host, uint16_t port);

  bool operator==(const UdpAddress&) const = default;
  bool IsLoopback() const;

  uint32_t Host = 0;  // In network byte order.
  uint16_t Port = 0;
};

// A non-blocking IPv4 datagram socket that reaches, and hears, loopback addresses only. It is bound
// to all addresses, so that nobody else can send from its port, under whatever address. Any thread
// may send; one at a time receives.
class UDPSocket : Common::NonCopyable {
 public:
  struct Datagram {
    std::string_view Bytes;  // Valid until the next GetData.
    UdpAddress Sender;
  };

  UDPSocket() = default;
  ~UDPSocket() { Close(); }

  // Opens the socket on the first free port of the range. Returns that port, or 0.
  uint16_t Bind(PortRange ports);
  void Close();

  // -1 and 0 while the socket is not bound.
  int GetHandle() const { return fd_.Get(); }
  uint16_t GetPort() const { return port_; }
  UdpAddress GetAddress() const { return UdpAddress::Loopback(port_); }

  bool SendTo(UdpAddress receiver, std::string_view bytes) const;

  // The next datagram, if one is waiting and comes from this machine.
  std::optional<Datagram> GetData();
  // Whether a datagram's sender is a socket of this process.
  static bool IsOwn(UdpAddress sender);
  // Whether it is one of this process, of our user or of root.
  bool Trusts(UdpAddress sender) const;

 private:
  PrivateFd fd_;
  uint16_t port_ = 0;
  std::vector<char> buffer_;
};

}  // namespace Logging
