#include "trelvik/network/http/request_scope.h"

#include <atomic>
#include <chrono>
#include <cinttypes>
#include <new>

#include "trelvik/core/secret.h"
#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/logging/log.h"
#include "trelvik/network/http/curl_trace.h"
#include "trelvik/network/http/errors.h"
#include "trelvik/network/http/header_line.h"
#include "trelvik/network/http/url.h"
#include "trelvik/network/sockets/host_text.h"

namespace Http::Curl::CurlDetails {
namespace {

constexpr Logging::Channel kChannel(kLogChannel);
// In the order of Method.
constexpr const char* kMethodNames[] = {"HEAD", "GET", "POST", "PUT", "DELETE", "PATCH"};

std::atomic<uint64_t> request_id_counter = 0;

}  // namespace

TransportState::~TransportState() { Common::Wipe(Token.AccessToken); }

RequestScope::RequestScope(std::shared_ptr<TransportState> transport, Method method,
                           const TransportRequest& request, const FileToUpload* file)
    : transport_(std::move(transport)),
      method_name_(kMethodNames[static_cast<size_t>(method)]),
      url_(ComposeUrl(transport_->Server.Url, request.Path, request.Query)),
      shown_url_(Network::WithoutUsers(url_)),
      on_completion_(request.OnCompletion),
      wants_meters_(request.WantsMeters) {
  handle_.Set(CURLOPT_SHARE, transport_->Caches.Get());
  if (file != nullptr) {
    SetForm(*file);
  } else {
    SetMethod(method, request);
  }
  SetIdentity();
  SetHeaders(request.Headers);
  SetTarget();
  if (transport_->Options) transport_->Options->Set(handle_);
}

RequestScope::~RequestScope() { Common::Wipe(body_); }

void RequestScope::SetMethod(Method method, const TransportRequest& request) {
  switch (method) {
    case Method::Head:
      handle_.Set(CURLOPT_NOBODY, 1L);
      return;
    case Method::Get:
      handle_.Set(CURLOPT_HTTPGET, 1L);
      return;
    case Method::Post:
      SetBody(request);
      return;
    case Method::Put:
    case Method::Delete:
    case Method::Patch:
      handle_.Set(CURLOPT_CUSTOMREQUEST, method_name_);
      if (method != Method::Delete || !request.Body.empty()) SetBody(request);
      return;
  }
}

void RequestScope::SetBody(const TransportRequest& request) {
  body_ = request.Body;
  handle_.SetBody(body_);
  // libcurl would call even an empty body a form.
  if (body_.empty() && !HasHeader(request.Headers, "Content-Type")) {
    headers_.AddHeader("Content-Type", "");
  }
}

void RequestScope::SetForm(const FileToUpload& file) {
  form_.reset(curl_mime_init(handle_.Get()));
  curl_mimepart* part = curl_mime_addpart(form_.get());
  const bool complete =
      curl_mime_name(part, file.FieldName.empty() ? "filepart" : file.FieldName.c_str()) ==
          CURLE_OK &&
      curl_mime_filename(part, file.FileName.c_str()) == CURLE_OK &&
      (file.ContentType.empty() || curl_mime_type(part, file.ContentType.c_str()) == CURLE_OK) &&
      curl_mime_data(part, file.Data.data(), file.Data.size()) == CURLE_OK;
  if (!complete) throw std::bad_alloc();
  handle_.Set(CURLOPT_MIMEPOST, form_.get());
}

void RequestScope::SetIdentity() {
  std::string secret;
  const Common::WipeOnExit wipe(secret);
  if (const IdpToken::TokenInfo& token = transport_->Token; !token.AccessToken.empty()) {
    secret = token.TokenType + ' ' + token.AccessToken;
    headers_.AddHeader("Authorization", secret);
  } else if (const Common::Credentials& login = transport_->Credentials; !login.UserName.empty()) {
    secret = Common::ConvertToUtf8(login.Password);
    handle_.Set(CURLOPT_HTTPAUTH, CURLAUTH_BASIC);
    handle_.Set(CURLOPT_USERNAME, Common::ConvertToUtf8(login.UserName));
    handle_.Set(CURLOPT_PASSWORD, secret);
  }
}

void RequestScope::SetHeaders(const HeaderMap& headers) {
  headers_.AddHeaders(headers);
  handle_.Set(CURLOPT_HTTPHEADER, headers_.Get());
  // The empty file name turns the cookie engine on. It would add a second Cookie line to a request
  // that brings its own.
  if (!HasHeader(headers, "Cookie")) handle_.Set(CURLOPT_COOKIEFILE, "");
}

void RequestScope::SetTarget() {
  handle_.SetTarget(url_, transport_->Server.Port);
  // A redirect repeats the method and the body, and the body may be a password: what began
  // encrypted must stay so.
  handle_.Set(CURLOPT_POSTREDIR, static_cast<long>(CURL_REDIR_POST_ALL));
  if (Common::ToLowerAscii(url_).starts_with("https:")) {
    handle_.Set(CURLOPT_REDIR_PROTOCOLS_STR, "https");
  }
}

TransportResult RequestScope::Perform() {
  TransportResult result{.Server = transport_->Server};
  const Common::Error error = Transfer(result);
  if (on_completion_) {
    on_completion_(error, std::move(result));
    return {.Status = TransportResult::kDeliveredToCallback};
  }
  if (error) {
    Logging::LogError(Logging::kError, error, kLogChannel);
    throw error;
  }
  return result;
}

Common::Error RequestScope::Transfer(TransportResult& result) {
  const uint64_t id = ++request_id_counter;
  const auto start = std::chrono::steady_clock::now();
  Log(LOG_TAG, Logging::kInformation, kChannel, "[%" PRIu64 "] +%s %s", id, method_name_,
      shown_url_.c_str());

  if (const CURLcode code = handle_.Perform(result); code != CURLE_OK) return MakeError(code);
  if (wants_meters_) result.Meters = handle_.ReadPerformanceMeters();

  const int64_t elapsed = (std::chrono::steady_clock::now() - start) / std::chrono::milliseconds(1);
  Log(LOG_TAG, Logging::kInformation, kChannel,
      "[%" PRIu64 "] -%s %s, code: %" PRId64 ", elapsed time %" PRId64 "ms", id, method_name_,
      shown_url_.c_str(), result.Status, elapsed);
  return Common::Success;
}

Common::Error RequestScope::MakeError(CURLcode result) const {
  const auto number = static_cast<uint16_t>(result);
  const Common::Error cause(LINE_TAG, Common::ErrorCode(kCurlErrorModule, number),
                            Common::ConvertFromUtf8(handle_.ErrorText()));
  const Handle::Server last = handle_.LastServer();
  const bool redirected = handle_.IsRedirected();
  const ServerAddress& server = transport_->Server;
  return Common::Error(LINE_TAG, kTransferFailed, handle_.DescribeFailure(result),
                       {{"requestType", method_name_},
                        {"uri", shown_url_},
                        {"host", redirected ? last.Host : Network::WithoutUsers(server.Url)},
                        {"port", redirected ? last.Port : server.Port},
                        {"curlResult", number},
                        {"ownFailure", handle_.OwnFailure()}})
      .SetCause(cause);
}

}  // namespace Http::Curl::CurlDetails
