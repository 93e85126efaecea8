#include "trelvik/bridge/storage/session.h"

#include <algorithm>
#include <utility>

#include "liborvel_client/remote_api.h"
#include "trelvik/bridge/runtime/runtime.h"
#include "trelvik/bridge/storage/errors.h"
#include "trelvik/bridge/storage/renewal.h"
#include "trelvik/core/secret.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/core/threads/timeout.h"
#include "trelvik/logging/log.h"
#include "trelvik/network/sockets/host_text.h"

namespace OrvelStorage {
namespace {

constexpr uint32_t kPatienceMs = 15'000;

ar_io_orvel_timeouts TimeoutsFor(const Settings& settings) {
  // The back end reads a larger number as "no deadline".
  constexpr double kLongest = INT32_MAX;
  const double attempt = static_cast<double>(settings.AttemptTimeout) + settings.RetryPause;
  const auto data = static_cast<uint32_t>(std::min((settings.Retries + 1.0) * attempt, kLongest));
  const uint32_t metadata = std::min(data, settings.MetadataTimeoutCap);
  return {metadata, data, data, metadata, metadata, 0};
}

void SetProxy(orvel_client* client, const Network::HttpProxySettings& proxy) {
  orvel_proxy_auth auth{proxy.User, proxy.Password};
  const Common::WipeOnExit wipe(auth.password);
  remote_orvel_client_set_http_proxy(client, Network::JoinHostAndPort(proxy.Host, proxy.Port),
                                     proxy.User.empty() ? nullptr : &auth);
}

}  // namespace

Session::Session(std::string server, std::unique_ptr<Client::CertificateStorage> certificates,
                 const Settings& settings)
    : server_(std::move(server)),
      timeouts_(TimeoutsFor(settings)),
      client_(remote_orvel_client_alloc(&Vornik::DefaultProcess()), remote_orvel_client_put) {
  remote_orvel_client_set_host(client_.get(), server_);
  remote_orvel_client_set_ca_file(client_.get(), settings.CaPath);
  remote_orvel_client_set_ident(client_.get(), "trelvik", 1, 0, 0);
  if (!settings.Proxy.Host.empty()) SetProxy(client_.get(), settings.Proxy);
  renewal_ = &Renewal::Install(client_.get(), std::move(certificates));
}

Common::Error Session::Call(Common::LineTag tag, Common::ErrorCode otherwise,
                            const std::function<int(ar_error* details)>& call) const {
  const Common::Timeout patience([this] { AnnounceWaiting(); }, kPatienceMs,
                                 Common::Timeout::Mode::Synchronous);
  ar_error details;
  const int result = call(&details);
  if (result >= 0) return Common::Success;
  auto number = static_cast<kiv_err>(-result);
  const kiv_err uncured = renewal_->UncuredReason();
  if (number == KIV_ERR_NOT_SUPPORTED && uncured != KIV_ERR_OK) number = uncured;
  return ConvertError(tag, number, otherwise, server_, details,
                      orvel_gateway_lacks_v2(client_.get()));
}

void Session::AnnounceWaiting() const {
  if (waiting_announced_.exchange(true)) return;
  const Common::String notice =
      Core::FormatString(TEXT_ORVELSTORAGE_STILL_WAITING, Common::ConvertFromUtf8(server_));
  Log(LOG_TAG, Logging::kWarning, "%s", Common::ConvertToUtf8(notice).c_str());
}

}  // namespace OrvelStorage
