#include "libkiv_io/internal/socket_address.h"

#include <netinet/in.h>

#include <cstring>

namespace kiv {

SocketAddress::SocketAddress(const kiv_netaddr& address) {
  if (address.family == kiv_netaddr::family_type::ipv4) {
    sockaddr_in v4{.sin_family = AF_INET, .sin_port = htons(address.port)};
    std::memcpy(&v4.sin_addr, address.address.data(), sizeof v4.sin_addr);
    std::memcpy(&storage, &v4, size = sizeof v4);
  } else if (address.family == kiv_netaddr::family_type::ipv6) {
    sockaddr_in6 v6{
        .sin6_family = AF_INET6, .sin6_port = htons(address.port), .sin6_scope_id = address.scope};
    std::memcpy(&v6.sin6_addr, address.address.data(), sizeof v6.sin6_addr);
    std::memcpy(&storage, &v6, size = sizeof v6);
  }
}

kiv_netaddr to_netaddr(const sockaddr* address) {
  kiv_netaddr result;
  if (address->sa_family == AF_INET) {
    sockaddr_in v4;
    std::memcpy(&v4, address, sizeof v4);
    result = {.family = kiv_netaddr::family_type::ipv4, .port = ntohs(v4.sin_port)};
    std::memcpy(result.address.data(), &v4.sin_addr, sizeof v4.sin_addr);
  } else if (address->sa_family == AF_INET6) {
    sockaddr_in6 v6;
    std::memcpy(&v6, address, sizeof v6);
    result = {.family = kiv_netaddr::family_type::ipv6,
              .port = ntohs(v6.sin6_port),
              .scope = v6.sin6_scope_id};
    std::memcpy(result.address.data(), &v6.sin6_addr, sizeof v6.sin6_addr);
  }
  return result;
}

}  // namespace kiv
