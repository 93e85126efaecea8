#include "trelvik/network/sockets/host_text.h"

#include <arpa/inet.h>
#include <netinet/in.h>

#include <algorithm>

#include "trelvik/core/text/ascii.h"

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

std::string HostOfUrl(std::string_view url) {
  if (const size_t scheme = url.find("://"); scheme != url.npos) url.remove_prefix(scheme + 3);
  std::string_view host = url.substr(0, url.find_first_of("/\\?#"));
  if (const size_t at = host.rfind('@'); at != host.npos) host.remove_prefix(at + 1);
  if (host.starts_with('[')) return WithoutBrackets(host.substr(0, host.find(']') + 1));
  const bool has_port = std::count(host.begin(), host.end(), ':') == 1;
  return std::string(has_port ? host.substr(0, host.find(':')) : host);
}

bool IsThisMachine(std::string_view host) {
  std::string name = Common::ToLowerAscii(WithoutBrackets(host));
  in_addr ipv4;
  if (inet_aton(name.c_str(), &ipv4) == 1) return ipv4.s_addr == htonl(INADDR_LOOPBACK);
  in6_addr ipv6;
  if (inet_pton(AF_INET6, name.c_str(), &ipv6) == 1) return IN6_IS_ADDR_LOOPBACK(&ipv6);
  if (name.ends_with('.')) name.pop_back();
  return ('.' + name).ends_with(".localhost");
}

std::string WithoutUsers(std::string_view text) {
  constexpr std::string_view kSchemeEnd = "://";
  std::string shown;
  for (size_t scheme; (scheme = text.find(kSchemeEnd)) != text.npos;) {
    shown += text.substr(0, scheme + kSchemeEnd.size());
    text.remove_prefix(scheme + kSchemeEnd.size());
    const size_t at = text.substr(0, text.find_first_of("/\\?#'\" \r\n")).rfind('@');
    if (at != text.npos) text.remove_prefix(at + 1);
  }
  return shown.append(text);
}

}  // namespace Network
