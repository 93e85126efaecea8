#include "trelvik/network/rest/server.h"

#include "trelvik/core/text/trim.h"

namespace Sorn {
namespace {

constexpr uint32_t kHttpsPort = 443;

std::shared_ptr<Http::Curl::GlobalOptions> VerifyingOptions() {
  auto options = std::make_shared<Http::Curl::GlobalOptions>();
  options->SetVerifyHost(true);
  options->SetVerifyPeer(true);
  return options;
}

}  // namespace

std::string FixUri(std::string_view text) {
  std::string url = Core::Trim(text);
  if (url.ends_with('/') || url.ends_with('\\')) url.pop_back();
  return url.find("://") != std::string::npos ? url : "https://" + url;
}

Http::ServerAddress MakeServerAddress(std::string url) { return {std::move(url), kHttpsPort}; }

std::shared_ptr<Http::Curl::GlobalOptions> GetCurlOptionSystemCert() {
  auto options = VerifyingOptions();
  options->SetCustomCACertificates(Http::EnumSystemCACertificates);
  return options;
}

std::shared_ptr<Http::Curl::GlobalOptions> GetCurlOptionCustomCert(std::string ca_path) {
  auto options = VerifyingOptions();
  options->SetCACertificatesLocation(std::move(ca_path));
  return options;
}

}  // namespace Sorn
