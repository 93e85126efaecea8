#include "trelvik/tool/system_trust.h"

#include "trelvik/network/http/curl_transport.h"
#include "trelvik/network/rest/check_code.h"
#include "trelvik/network/rest/server.h"

namespace Tool {

std::unique_ptr<Http::TransportFactory> GetFactoryWithSystemCert(
    const Network::HttpProxySettings& proxy) {
  const auto options = Sorn::GetCurlOptionSystemCert();
  options->SetProxySettings(proxy);
  return std::make_unique<Http::Curl::TransportFactory>(options);
}

void ConnectToServerUsingSystemCAStore(const Http::ServerAddress& server,
                                       const Network::HttpProxySettings& proxy) {
  const auto transport = GetFactoryWithSystemCert(proxy)->Create(server, Common::Credentials());
  Sorn::CheckCode(transport->Get({}), LINE_TAG);
}

}  // namespace Tool
