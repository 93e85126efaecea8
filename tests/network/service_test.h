#pragma once

#include <gmock/gmock.h>

#include <cstdlib>
#include <string>

#include "tests/support/stand_in.h"
#include "tests/support/temp_dir.h"
#include "trelvik/logging/initialize.h"
#include "trelvik/network/http/errors.h"
#include "trelvik/network/http/transport.h"
#include "trelvik/network/sockets/proxy_settings.h"
#include "trelvik/network/testing/failures.h"

namespace TestSupport {

inline const Common::Credentials kAlice(u"alice@example.com", u"secret");
// His account has a second factor.
inline const Common::Credentials kBob(u"bob@example.com", u"two words");
inline constexpr char kBobsCode[] = "492817";

inline constexpr char kTinyproxy[] =
    R"({"proxy": {"program": "tinyproxy", "user": "carol", "password": "proxy-secret"}})";

// The stand-in service, in the terms of the network layer.
class Service : public StandIn {
 public:
  using StandIn::StandIn;

  Http::ServerAddress Server(const std::string& name) const {
    const Address address = AddressOf(name);
    return {address.Url, address.Port};
  }

  // With the login that the scenario asks for.
  Network::HttpProxySettings Proxy() const {
    const Json::Value& proxy = Description()["proxy"];
    return {proxy["host"].asString(), AddressOf("proxy").Port, proxy["user"].asString(),
            proxy["password"].asString()};
  }

  // A bundle that does not trust the service.
  std::string StrangerAuthority() const { return Tell("stranger_authority").asString(); }

  Json::Value LastRequest() const {
    const Json::Value log = Log();
    return log[log.size() - 1];
  }
};

// Each test is a process of its own, so the environment need not be restored.
inline void TrustSystemWide(const std::string& bundle) {
  setenv("SSL_CERT_FILE", bundle.c_str(), 1);
}

// What `step` writes into the log channel "curl" at its finest level.
template <typename Step>
std::string TraceOf(Step step) {
  const TempDir folder;
  {
    const Logging::Initialize logging({.LogFolder = folder.Path()});
    Logging::FileConfig file("curl.log", /*append=*/true, 1 << 24, /*one_day=*/false);
    file.Level = Logging::kDebug;
    Logging::TuneChannel("curl", file);
    step();
  }
  return ReadFile(folder / "curl.log");
}

// The chain of a transfer that ended with that result of libcurl.
inline Codes TransferFailure(uint16_t curl_result) {
  return {Http::kTransferFailed, {Http::kCurlErrorModule, curl_result}};
}

}  // namespace TestSupport
