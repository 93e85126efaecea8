#pragma once

#include <cstdint>
#include <string>

#include "trelvik/core/secret.h"

namespace Network {

// The HTTP proxy through which everything is to be reached. The texts are UTF-8. Every copy wipes
// its password when it ends.
struct HttpProxySettings {
  ~HttpProxySettings() { Common::Wipe(Password); }

  static constexpr uint16_t kDefaultPort = 80;

  std::string Host;  // empty: no proxy; an IPv6 address may stand in brackets
  uint16_t Port = kDefaultPort;
  std::string User;  // empty: no authorization
  std::string Password;
};

}  // namespace Network
