#include "trelvik/bridge/storage/session.h"

#include <algorithm>
#include <utility>

#include "liborvel_client/remote_api.h"
#include "trelvik/bridge/runtime/runtime.h"
#include "trelvik/bridge/storage/errors.h"
#include "trelvik/bridge/storage/renewal.h"
#include "trelvik/bridge/storage/waiting.h"
#include "trelvik/core/secret.h"
#include "trelvik/network/sockets/host_text.h"
#include "trelvik/network/sockets/route_text.h"

namespace OrvelStorage {
namespace {

using std::chrono::milliseconds;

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

// No certificate has the dot that ends a fully qualified name.
void SetServerName(orvel_client* client, std::string_view name, uint32_t port) {
  if (name.ends_with('.')) name.remove_suffix(1);
  remote_orvel_client_set_sni_host(client, Network::JoinHostAndPort(name, port));
}

}  // namespace

Session::Session(const EndpointConfig& server,
                 std::unique_ptr<Client::CertificateStorage> certificates, const Settings& settings)
    : route_(Network::DescribeRoute(Network::JoinHostAndPort(server.Host, server.Port),
                                    settings.Proxy)),
      server_(server),
      proxy_{settings.Proxy.Host, settings.Proxy.Port},
      patience_(settings.Patience),
      on_waiting_(settings.OnWaiting),
      timeouts_(TimeoutsFor(settings)),
      client_(remote_orvel_client_alloc(&Vornik::DefaultProcess()), remote_orvel_client_put) {
  remote_orvel_client_set_host(client_.get(), Network::JoinHostAndPort(server.Host, server.Port));
  if (!settings.ServerName.empty()) SetServerName(client_.get(), settings.ServerName, server.Port);
  remote_orvel_client_set_ca_file(client_.get(), settings.CaPath);
  remote_orvel_client_set_ident(client_.get(), "trelvik", 1, 0, 0);
  if (!proxy_.Host.empty()) SetProxy(client_.get(), settings.Proxy);
  renewal_ = &Renewal::Install(client_.get(), std::move(certificates));
}

uint32_t Session::TimeoutFor(Work work) const {
  if (work == Work::CleanUp && seems_gone_) return patience_;
  return timeouts_[work == Work::Data ? AR_ORVEL_WRITE : AR_ORVEL_METADATA];
}

Common::Error Session::Call(Common::LineTag tag, Common::ErrorCode otherwise,
                            const std::function<int(ar_error* details)>& call, Work work) const {
  const milliseconds timeout(TimeoutFor(work));
  const WaitingNotice notice(
      route_, milliseconds(patience_), timeout, [this](auto start) { return FindCause(start); },
      on_waiting_);
  ar_error details;
  const int result = call(&details);
  // Only the time tells: at its deadline a call ends with the last error that it has met, and a
  // close may even succeed. The event loop's clock lags a little.
  const bool is_out_of_time = timeout.count() > 0 && notice.Waited() >= timeout * 9 / 10;
  if (is_out_of_time || (result >= 0 && work != Work::CleanUp)) seems_gone_ = is_out_of_time;
  if (result >= 0) return Common::Success;

  auto number = static_cast<kiv_err>(-result);
  const kiv_err uncured = renewal_->UncuredReason();
  if (number == KIV_ERR_NOT_SUPPORTED && uncured != KIV_ERR_OK) number = uncured;
  const orvel_trouble trouble = remote_orvel_client_get_trouble(client_.get(), notice.Start());
  // The number blames the server, which has not even been asked.
  if (number == KIV_ERR_SSL_CERT_UNTRUSTED && trouble.step == orvel_step::own_certificate) {
    return ConvertError(tag, number, otherwise, ExplainTrouble(trouble, server_, proxy_), details);
  }
  Common::String text = ExplainFailure(number, route_, orvel_gateway_lacks_v2(client_.get()));
  if (is_out_of_time || number == KIV_ERR_SSL_SERVER_CERT)
    text += u'\n' + FindCause(notice.Start());
  return ConvertError(tag, number, otherwise, text, details);
}

Common::String Session::FindCause(std::chrono::steady_clock::time_point since) const {
  return ExplainTrouble(remote_orvel_client_get_trouble(client_.get(), since), server_, proxy_);
}

}  // namespace OrvelStorage
