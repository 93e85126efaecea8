// Network addresses and the names that lead to them.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "libkiv_io/error.h"
#include "platform/export.h"

// An IP address with its port. A default one is "no address".
struct kiv_netaddr {
  enum class family_type : std::uint16_t { none, ipv4, ipv6 };

  family_type family = family_type::none;
  std::array<std::uint8_t, 16> address{};  // In network order; IPv4 uses the first four bytes.
  std::uint16_t port = 0;
  std::uint32_t scope = 0;  // The interface of a link-local IPv6 address.

  bool empty() const { return family == family_type::none; }
  // NOLINTNEXTLINE(modernize-use-nullptr): clang-tidy 14 takes the implied 0 for a pointer.
  friend auto operator<=>(const kiv_netaddr&, const kiv_netaddr&) = default;
};

// Negative, 0 or positive: by family, address and port.
inline int kiv_netaddr_cmp(const kiv_netaddr& a, const kiv_netaddr& b) {
  return a < b ? -1 : b < a ? 1 : 0;
}

// "127.0.0.1:80" or "[::1]:80".
TRELVIK_EXPORT std::string kiv_format_netaddr(const kiv_netaddr& address);

struct kiv_host_port {
  std::string host;  // Without brackets.
  std::string port;  // Empty if the text has none.
};

// Splits "host", "host:port", "[v6]", "[v6]:port" or a bare IPv6 address. None if the host is
// empty or the port is no number up to 65535.
TRELVIK_EXPORT std::optional<kiv_host_port> kiv_split_host_port(std::string_view text);

// True if `host` (without port and brackets) is an address, not a name.
TRELVIK_EXPORT bool kiv_is_numeric_host(std::string_view host);

// All addresses of a text as `kiv_split_host_port` takes it, each once, in the resolver's order.
// A name is resolved on another thread while the coroutine waits cancellably; a look-up that was
// given up holds up nothing. Fails with EINVAL for a malformed text or one left without a port,
// ENOENT for a name without an address, EAGAIN when the name servers do not answer, EMFILE without
// a free descriptor, or the state of the context.
TRELVIK_EXPORT kiv_sys_result kiv_co_parse_netaddr_port_multi(std::string_view text,
                                                              std::string_view default_port,
                                                              std::vector<kiv_netaddr>& addresses);

// The first address of a text that names its port.
TRELVIK_EXPORT kiv_sys_result kiv_co_parse_netaddr(std::string_view text, kiv_netaddr& address);

// The text for a failure of the two above.
TRELVIK_EXPORT const char* kiv_parse_netaddr_err(kiv_sys_result result);
