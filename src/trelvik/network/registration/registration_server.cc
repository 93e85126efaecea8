#include "trelvik/network/registration/registration_server.h"

#include "trelvik/core/text/utf8.h"
#include "trelvik/network/registration/api.h"
#include "trelvik/network/registration/connection.h"
#include "trelvik/network/registration/utils.h"

namespace OrvelStorage {

std::unique_ptr<RegistrationServer> ConnectToRegistrationServer(
    const std::string& address, uint32_t port, const Network::HttpProxySettings& proxy,
    const std::string& ca_path) {
  using namespace RegServer;
  const Endpoint endpoint{address, port, proxy, ca_path};
  const auto make_connection = [endpoint] {
    return std::make_unique<ConnectionWithRetries>(std::make_unique<SslConnection>(endpoint));
  };
  return std::make_unique<Api>(
      std::make_unique<ConnectionPool>(Utils::MakeConnectionKey(endpoint), make_connection));
}

std::unique_ptr<RegistrationServer> ConnectToRegistrationServer(
    const Common::String& address, uint32_t port, const Network::HttpProxySettings& proxy,
    const std::string& ca_path) {
  return ConnectToRegistrationServer(Common::ConvertToUtf8(address), port, proxy, ca_path);
}

void CloseKeptRegistrationConnection() { RegServer::ConnectionPool::CloseKeptConnection(); }

}  // namespace OrvelStorage
