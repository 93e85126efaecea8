#include "trelvik/network/http/global_options.h"

#include "trelvik/core/error_message.h"
#include "trelvik/core/secret.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/logging/log.h"
#include "trelvik/network/http/curl_handle.h"
#include "trelvik/network/http/curl_trace.h"
#include "trelvik/network/http/url.h"

namespace Http::Curl {
namespace {

constexpr long kVerifyHostName = 2;
// Without a limit, a loop of redirects would repeat the request, password and all, thousands of
// times a second, and then be reported as a time-out.
constexpr long kMaxRedirects = 30;
constexpr const char* kNoText = nullptr;

CURLcode ssl_ctx_callback(CURL*, void* context, void* certificates) try {
  const Common::Error error = PopulateX509Store(static_cast<ssl_ctx_st*>(context),
                                                *static_cast<const CaCertificates*>(certificates));
  if (!error) return CURLE_OK;
  Log(LOG_TAG, Logging::kError, Logging::Channel(kLogChannel), "== ssl_ctx_callback: %s",
      Common::ConvertToUtf8(Common::FormatErrorMessage(error)).c_str());
  return CURLE_ABORTED_BY_CALLBACK;
} catch (const std::bad_alloc&) {
  return CURLE_OUT_OF_MEMORY;
}

}  // namespace

void GlobalOptions::SetCustomCACertificates(CaProvider provider) {
  const std::lock_guard lock(mutex_);
  provider_ = std::move(provider);
  provided_.reset();
}

void GlobalOptions::Set(Handle& handle) {
  SetHttpsOptions(handle);
  handle.Set(CURLOPT_FOLLOWLOCATION, 1L);
  handle.Set(CURLOPT_MAXREDIRS, kMaxRedirects);
  SetProxyOptions(handle);
}

void GlobalOptions::SetHttpsOptions(Handle& handle) {
  handle.Set(CURLOPT_SSL_VERIFYPEER, verify_peer_ ? 1L : 0L);
  handle.Set(CURLOPT_SSL_VERIFYHOST, verify_host_ ? kVerifyHostName : 0L);

  // libcurl has a CA file and a CA folder built in, and trusts each unless it is switched off.
  if (const CaCertificates* provided = LoadProvidedCertificates()) {
    handle.Set(CURLOPT_CAINFO, kNoText);
    handle.Set(CURLOPT_CAPATH, kNoText);
    handle.Set(CURLOPT_SSL_CTX_FUNCTION, ssl_ctx_callback);
    handle.Set(CURLOPT_SSL_CTX_DATA, provided);
    handle.BlameSystemStore();
  } else if (!ca_file_.empty()) {
    handle.Set(CURLOPT_CAINFO, ca_file_);
    handle.Set(CURLOPT_CAPATH, kNoText);
  }
}

void GlobalOptions::SetProxyOptions(Handle& handle) const {
  handle.SetProxy(proxy_);
  if (proxy_.Host.empty() || proxy_.User.empty()) return;
  std::string password = Escape(proxy_.Password);
  const Common::WipeOnExit wipe_password(password);
  std::string login = Escape(proxy_.User) + ':' + password;
  const Common::WipeOnExit wipe_login(login);
  // Unlike user and password by themselves, this is decoded by every libcurl.
  handle.Set(CURLOPT_PROXYUSERPWD, login);
}

const CaCertificates* GlobalOptions::LoadProvidedCertificates() {
  const std::lock_guard lock(mutex_);
  if (!provider_) return nullptr;
  if (!provided_) provided_ = provider_();
  return &*provided_;
}

}  // namespace Http::Curl
