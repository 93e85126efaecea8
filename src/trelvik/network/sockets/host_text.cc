#include "trelvik/network/sockets/host_text.h"

namespace Network {

std::string JoinHostAndPort(std::string_view host, uint32_t port) {
  const std::string bare = WithoutBrackets(host);
  const bool is_ipv6 = bare.find(':') != std::string::npos;
  return (is_ipv6 ? '[' + bare + ']' : bare) + ':' + std::to_string(port);
}

std::string WithoutBrackets(std::string_view host) {
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  return std::string(host);
}

}  // namespace Network
