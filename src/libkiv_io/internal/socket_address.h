#pragma once

#include <sys/socket.h>

#include "libkiv_io/netaddr.h"

namespace kiv {

// An address in the form that the host's calls take and fill.
struct SocketAddress {
  SocketAddress() = default;
  explicit SocketAddress(const kiv_netaddr& address);

  sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage); }

  sockaddr_storage storage{};
  socklen_t size = sizeof storage;
};

// Empty unless it is an IP address.
kiv_netaddr to_netaddr(const sockaddr* address);

}  // namespace kiv
