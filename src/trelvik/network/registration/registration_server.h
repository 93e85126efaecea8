#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "trelvik/core/non_copyable.h"
#include "trelvik/core/text/string.h"
#include "trelvik/network/sockets/proxy_settings.h"

class rio_file;

namespace OrvelStorage {

// The server that issues client certificates (docs/service-protocols.md). Each call blocks for up
// to ten attempts, and throws Common::Error (errors.h).
class RegistrationServer : Common::NonCopyable {
 public:
  virtual ~RegistrationServer() = default;

  // The argument is Base64 text.
  virtual Common::String GetDatacenterAddress(const std::string& text) = 0;

  // Has a new RSA key certified for the account whose cipher text (Base64) is `user_token`. The
  // server must answer with one certificate for each file; each then gets its certificate and the
  // one private key, as PEM.
  virtual void CreateCertificates(const std::string& user_token,
                                  const std::vector<rio_file*>& files) = 0;
};

// Nothing is sent before the first call. The server's name and certificate are verified against the
// PEM file `ca_path` alone or, when that is empty, against the system's authorities.
std::unique_ptr<RegistrationServer> ConnectToRegistrationServer(
    const std::string& address, uint32_t port, const Network::HttpProxySettings& proxy,
    const std::string& ca_path);
std::unique_ptr<RegistrationServer> ConnectToRegistrationServer(
    const Common::String& address, uint32_t port, const Network::HttpProxySettings& proxy,
    const std::string& ca_path);

// The process keeps the connection of its last call for the next one (connection.h), and with
// it the proxy's login. Who will not call again soon closes it.
void CloseKeptRegistrationConnection();

}  // namespace OrvelStorage
