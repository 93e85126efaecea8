#pragma once

#include <sys/socket.h>

#include <cstdint>
#include <string>
#include <vector>

#include "trelvik/network/sockets/socket.h"

// An IPv4, IPv6 or local socket address in the host's layout.
struct Socket::Address {
  // 0 for an address that has no port.
  uint16_t GetPort() const;

  // The host alone, without brackets and port, or the path of a local socket. It is numeric unless
  // `want_name` asks the resolver for a name. Empty when the address has no text.
  std::string ToString(bool want_name = false) const;

  const sockaddr* Raw() const { return reinterpret_cast<const sockaddr*>(&Storage); }

  sockaddr_storage Storage{};
  socklen_t Length = 0;  // of the meaningful part of Storage; 0 is no address
};

// Which addresses are wanted; 0 admits any value. With AF_UNIX the host is a socket's path.
struct AddressHints {
  int Family = AF_UNSPEC;
  int SocketType = SOCK_STREAM;
  int Protocol = 0;
};

// What becomes of a name that the resolver does not know: the local network is asked for it as a
// NetBIOS name, which gives one IPv4 address at most, or it stays unknown.
enum class NameFallback { Netbios, None };

// The addresses of `host` with `port`, in the resolver's order. None for an empty or unknown name
// and for a number that is no port. Blocks while the resolver works.
std::vector<Socket::Address> ResolveAddress(const std::string& host, uint32_t port,
                                            const AddressHints& hints = {},
                                            NameFallback fallback = NameFallback::Netbios);
