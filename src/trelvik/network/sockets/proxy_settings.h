#pragma once

#include <cstdint>
#include <string>

namespace Network {

// The HTTP proxy through which everything is to be reached. The texts are UTF-8.
struct HttpProxySettings {
  static constexpr uint16_t kDefaultPort = 80;

  std::string Host;  // empty: no proxy; an IPv6 address may stand in brackets
  uint16_t Port = kDefaultPort;
  std::string User;  // empty: no authorization
  std::string Password;
};

}  // namespace Network
