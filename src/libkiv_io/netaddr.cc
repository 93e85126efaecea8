#include "libkiv_io/netaddr.h"

#include <netdb.h>

#include <algorithm>
#include <charconv>
#include <memory>

#include "libkiv_io/internal/abandonable_call.h"
#include "libkiv_io/internal/socket_address.h"

namespace {

constexpr kiv_sys_result kMalformed = kiv_sys_result::failure(EINVAL);
constexpr kiv_sys_result kNoSuchHost = kiv_sys_result::failure(ENOENT);

bool is_port(std::string_view text) {
  std::uint16_t port = 0;
  const char* end = text.data() + text.size();
  const std::from_chars_result parsed = std::from_chars(text.data(), end, port);
  return parsed.ec == std::errc() && parsed.ptr == end;
}

struct Lookup {
  kiv_sys_result result;
  std::vector<kiv_netaddr> addresses;
};

kiv_sys_result lookup_failure(int status) {
  // Without a descriptor to read its settings, the resolver may take the name for unknown.
  if (errno == EMFILE || errno == ENFILE) return kiv_sys_result::failure(errno);
  switch (status) {
    case EAI_AGAIN:
      return KIV_TRY_AGAIN;
    case EAI_MEMORY:
      return kiv_sys_result::failure(ENOMEM);
    case EAI_SYSTEM:
      return kiv_sys_result::failure(errno != 0 ? errno : EIO);
    default:
      return kNoSuchHost;
  }
}

// Blocks, unless the flags have AI_NUMERICHOST.
Lookup look_up(const kiv_host_port& target, int flags) {
  const addrinfo hints{.ai_flags = flags | AI_NUMERICSERV, .ai_socktype = SOCK_STREAM};
  addrinfo* list = nullptr;
  errno = 0;
  if (const int status = getaddrinfo(target.host.c_str(), target.port.c_str(), &hints, &list);
      status != 0) {
    return {lookup_failure(status)};
  }
  std::vector<kiv_netaddr> found;
  for (const addrinfo* each = list; each; each = each->ai_next) {
    const kiv_netaddr address = kiv::to_netaddr(each->ai_addr);
    if (!address.empty() && std::count(found.begin(), found.end(), address) == 0)
      found.push_back(address);
  }
  freeaddrinfo(list);
  return {found.empty() ? kNoSuchHost : KIV_OK, std::move(found)};
}

Lookup look_up_cancelable(const kiv_host_port& target) {
  const auto lookup = std::make_shared<Lookup>();
  const kiv_sys_result waited =
      kiv::call_abandonable([lookup, target] { *lookup = look_up(target, 0); });
  return waited.ok() ? std::move(*lookup) : Lookup{waited};
}

}  // namespace

std::string kiv_format_netaddr(const kiv_netaddr& address) {
  kiv::SocketAddress native(address);
  char host[NI_MAXHOST];
  if (getnameinfo(native.get(), native.size, host, sizeof host, nullptr, 0, NI_NUMERICHOST) != 0)
    return "(no address)";
  const std::string port = std::to_string(address.port);
  if (address.family == kiv_netaddr::family_type::ipv6)
    return std::string("[") + host + "]:" + port;
  return host + (":" + port);
}

std::optional<kiv_host_port> kiv_split_host_port(std::string_view text) {
  std::string_view host = text;
  std::string_view rest;
  if (text.starts_with('[')) {
    const std::size_t bracket = text.find(']');
    if (bracket == text.npos) return std::nullopt;
    host = text.substr(1, bracket - 1);
    rest = text.substr(bracket + 1);
  } else if (std::count(text.begin(), text.end(), ':') == 1) {
    host = text.substr(0, text.find(':'));
    rest = text.substr(host.size());
  }
  if (host.empty() || host.find('\0') != host.npos) return std::nullopt;
  if (rest.empty()) return kiv_host_port{std::string(host)};
  if (rest[0] != ':' || !is_port(rest.substr(1))) return std::nullopt;
  return kiv_host_port{std::string(host), std::string(rest.substr(1))};
}

bool kiv_is_numeric_host(std::string_view host) {
  return look_up({std::string(host), "0"}, AI_NUMERICHOST).result.ok();
}

kiv_sys_result kiv_co_parse_netaddr_port_multi(std::string_view text, std::string_view default_port,
                                               std::vector<kiv_netaddr>& addresses) {
  std::optional<kiv_host_port> target = kiv_split_host_port(text);
  if (!target) return kMalformed;
  if (target->port.empty()) target->port = default_port;
  if (!is_port(target->port)) return kMalformed;

  Lookup lookup = look_up(*target, AI_NUMERICHOST);
  if (lookup.result.failed()) lookup = look_up_cancelable(*target);
  addresses = std::move(lookup.addresses);
  return lookup.result;
}

kiv_sys_result kiv_co_parse_netaddr(std::string_view text, kiv_netaddr& address) {
  std::vector<kiv_netaddr> addresses;
  const kiv_sys_result result = kiv_co_parse_netaddr_port_multi(text, "", addresses);
  if (result.ok()) address = addresses.front();
  return result;
}

const char* kiv_parse_netaddr_err(kiv_sys_result result) {
  if (result == kMalformed) return "Not a host with a port";
  if (result == kNoSuchHost) return "No address is known for the name";
  if (result == KIV_TRY_AGAIN) return "The name servers do not answer";
  return result.text();
}
