#include "trelvik/network/sockets/address.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/un.h>

#include <cstring>
#include <limits>
#include <memory>
#include <string_view>

#include "trelvik/core/text/string.h"
#include "trelvik/network/sockets/netbios_name.h"

namespace {

// What fits on every host.
constexpr size_t kMaxLocalPathLength = 103;

template <typename Layout>
Layout Read(const Socket::Address& address) {
  Layout layout;
  std::memcpy(&layout, &address.Storage, sizeof layout);
  return layout;
}

Socket::Address MakeAddress(const void* bytes, socklen_t length) {
  Socket::Address address;
  std::memcpy(&address.Storage, bytes, length);
  address.Length = length;
  return address;
}

Socket::Address LocalAddress(const std::string& path) {
  sockaddr_un local{};
  local.sun_family = AF_UNIX;
  path.copy(local.sun_path, kMaxLocalPathLength);
  return MakeAddress(&local, sizeof local);
}

std::string LocalPath(const sockaddr_un& local) {
  std::string_view path(local.sun_path, sizeof local.sun_path);
  // A name outside the file system begins with a zero.
  if (path.front() == '\0') path.remove_prefix(1);
  return std::string(Common::UpToZero(path));
}

std::vector<Socket::Address> AskResolver(const std::string& host, uint32_t port,
                                         const AddressHints& hints) {
  addrinfo request{};
  request.ai_family = hints.Family;
  request.ai_socktype = hints.SocketType;
  request.ai_protocol = hints.Protocol;
  const bool has_hints = hints.Family != 0 || hints.SocketType != 0 || hints.Protocol != 0;
  const std::string service = std::to_string(port);

  addrinfo* first = nullptr;
  if (getaddrinfo(host.c_str(), port != 0 ? service.c_str() : nullptr,
                  has_hints ? &request : nullptr, &first) != 0) {
    return {};
  }
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> answers(first, freeaddrinfo);

  std::vector<Socket::Address> addresses;
  for (const addrinfo* answer = first; answer != nullptr; answer = answer->ai_next) {
    if (answer->ai_addrlen > sizeof(sockaddr_storage)) continue;
    addresses.push_back(MakeAddress(answer->ai_addr, answer->ai_addrlen));
  }
  return addresses;
}

std::vector<Socket::Address> AskNetbios(const std::string& host, uint16_t port) {
  const std::optional<std::string> text = LinuxEx::ResolveNetbiosName(host);
  if (!text) return {};
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = inet_addr(text->c_str());
  if (address.sin_addr.s_addr == INADDR_NONE) return {};
  return {MakeAddress(&address, sizeof address)};
}

}  // namespace

uint16_t Socket::Address::GetPort() const {
  if (Length < sizeof(sockaddr_in)) return 0;
  switch (Storage.ss_family) {
    case AF_INET:
      return ntohs(Read<sockaddr_in>(*this).sin_port);
    case AF_INET6:
      return ntohs(Read<sockaddr_in6>(*this).sin6_port);
    default:
      return 0;
  }
}

std::string Socket::Address::ToString(bool want_name) const {
  if (Storage.ss_family == AF_UNIX) return LocalPath(Read<sockaddr_un>(*this));
  char host[NI_MAXHOST];
  const int flags = want_name ? 0 : NI_NUMERICHOST;
  return getnameinfo(Raw(), Length, host, sizeof host, nullptr, 0, flags) == 0 ? host : "";
}

std::vector<Socket::Address> ResolveAddress(const std::string& host, uint32_t port,
                                            const AddressHints& hints, NameFallback fallback) {
  if (host.empty()) return {};
  if (hints.Family == AF_UNIX) return {LocalAddress(host)};
  // The resolver would keep the low 16 bits, and so name another port.
  if (port > std::numeric_limits<uint16_t>::max()) return {};
  std::vector<Socket::Address> addresses = AskResolver(host, port, hints);
  if (!addresses.empty() || fallback == NameFallback::None) return addresses;
  return AskNetbios(host, static_cast<uint16_t>(port));
}
