#include "trelvik/network/http/curl_handle.h"

#include <cstring>
#include <new>

#include "trelvik/core/secret.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/texts.h"
#include "trelvik/logging/log.h"
#include "trelvik/network/http/curl_trace.h"
#include "trelvik/network/http/errors.h"
#include "trelvik/network/http/header_line.h"
#include "trelvik/network/sockets/route_text.h"

namespace Http::Curl {
namespace {

constexpr long kConnectTimeoutSeconds = 20;
constexpr long kTotalTimeoutSeconds = 120;
// Far above any answer of the service. Without it, a body that never ends could fill the memory
// before the time is up.
constexpr size_t kMaxBodySize = 64 << 20;

// No exception may pass through libcurl: the callbacks end the transfer instead.

size_t WriteCallback(char* data, size_t size, size_t count, void* target) try {
  std::string& body = *static_cast<std::string*>(target);
  if (size * count > kMaxBodySize - body.size()) return CURL_WRITEFUNC_ERROR;
  body.append(data, size * count);
  return size * count;
} catch (const std::bad_alloc&) {
  return CURL_WRITEFUNC_ERROR;
}

size_t HeaderCallback(char* data, size_t size, size_t count, void* headers) try {
  StoreHeaderLine({data, size * count}, *static_cast<HeaderMap*>(headers));
  return size * count;
} catch (const std::bad_alloc&) {
  return CURL_WRITEFUNC_ERROR;
}

int DebugCallback(CURL*, curl_infotype kind, char* data, size_t size, void*) try {
  const std::string line = TraceLine(kind, {data, size});
  if (!line.empty()) {
    Log(LOG_TAG, Logging::kDebug, Logging::Channel(kLogChannel), "%s", line.c_str());
  }
  return 0;
} catch (const std::bad_alloc&) {
  return 0;
}

template <typename Value>
Value InfoOrZero(CURL* easy, CURLINFO info) {
  Value value{};
  return curl_easy_getinfo(easy, info, &value) == CURLE_OK ? value : Value{};
}

}  // namespace

void InitializeLibrary() {
  // A failure shows when the first object is made.
  [[maybe_unused]] static const CURLcode result = curl_global_init(CURL_GLOBAL_DEFAULT);
}

Handle::Handle() {
  InitializeLibrary();
  easy_ = curl_easy_init();
  if (easy_ == nullptr) {
    throw Common::Error(LINE_TAG, kCannotInitializeCurl, "Failed to initialize curl handle");
  }
  Set(CURLOPT_PROTOCOLS_STR, "http,https");
  Set(CURLOPT_CONNECTTIMEOUT, kConnectTimeoutSeconds);
  Set(CURLOPT_TIMEOUT, kTotalTimeoutSeconds);
  // Else libcurl changes the signal handlers of the whole process during each transfer.
  Set(CURLOPT_NOSIGNAL, 1L);
  Set(CURLOPT_ERRORBUFFER, error_text_);
  Set(CURLOPT_WRITEFUNCTION, WriteCallback);
  Set(CURLOPT_HEADERFUNCTION, HeaderCallback);
  if (Logging_CheckLevel(kLogChannel, Logging::kDebug)) {
    Set(CURLOPT_DEBUGFUNCTION, DebugCallback);
    Set(CURLOPT_VERBOSE, 1L);
  }
}

Handle::~Handle() {
  // A kept connection may be closed at exit, when there is no log any more.
  Set(CURLOPT_VERBOSE, 0L);
  curl_easy_cleanup(easy_);
}

void Handle::SetBody(const std::string& body) {
  Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
  Set(CURLOPT_POSTFIELDS, body.data());
}

CURLcode Handle::Perform(TransportResult& result) {
  Set(CURLOPT_WRITEDATA, &result.Body);
  Set(CURLOPT_HEADERDATA, &result.Headers);
  const CURLcode code = curl_easy_perform(easy_);
  if (code == CURLE_OPERATION_TIMEDOUT && !HasConnected()) return CURLE_COULDNT_CONNECT;
  if (code != CURLE_OK) return code;
  result.Status = InfoOrZero<long>(easy_, CURLINFO_RESPONSE_CODE);
  result.TotalTime = InfoOrZero<double>(easy_, CURLINFO_TOTAL_TIME);
  return CURLE_OK;
}

// Anew, or by taking a kept connection. The connect time would not tell: it stays 0 until TLS is
// up.
bool Handle::HasConnected() const {
  return InfoOrZero<long>(easy_, CURLINFO_NUM_CONNECTS) > 0 ||
         InfoOrZero<curl_off_t>(easy_, CURLINFO_PRETRANSFER_TIME_T) > 0;
}

Common::String Handle::WithAdvice(Common::String text, CURLcode failure, uint32_t port) const {
  const long proxy_status = InfoOrZero<long>(easy_, CURLINFO_HTTP_CONNECTCODE);
  if (proxy_status >= kMultipleChoices) {
    return text + u'\n' + Network::ExplainProxyRefusal(proxy_status, port);
  }
  if (failure == CURLE_PEER_FAILED_VERIFICATION) {
    return text + u'\n' + Core::FormatString(TEXT_NETWORK_CERTIFICATE_ADVICE);
  }
  if (failure == CURLE_UNSUPPORTED_PROTOCOL &&
      InfoOrZero<long>(easy_, CURLINFO_REDIRECT_COUNT) > 0) {
    return text + u'\n' + Core::FormatString(TEXT_HTTP_REDIRECTED_OFF_HTTPS);
  }
  return text;
}

PerformanceMeters Handle::ReadPerformanceMeters() const {
  const auto read = [this](CURLINFO info) { return InfoOrZero<curl_off_t>(easy_, info); };
  return {.NameLookup = read(CURLINFO_NAMELOOKUP_TIME_T),
          .Connect = read(CURLINFO_CONNECT_TIME_T),
          .TlsHandshake = read(CURLINFO_APPCONNECT_TIME_T),
          .ReadyToTransfer = read(CURLINFO_PRETRANSFER_TIME_T),
          .FirstByte = read(CURLINFO_STARTTRANSFER_TIME_T),
          .Redirects = read(CURLINFO_REDIRECT_TIME_T)};
}

CurlHeaders::~CurlHeaders() {
  for (curl_slist* line = lines_; line != nullptr; line = line->next) {
    Common::WipeBytes(line->data, std::strlen(line->data));
  }
  curl_slist_free_all(lines_);
}

void CurlHeaders::AddHeader(std::string_view name, std::string_view value) {
  std::string line = std::string(name).append(": ").append(value);
  const Common::WipeOnExit wipe(line);
  curl_slist* longer = curl_slist_append(lines_, line.c_str());
  if (longer == nullptr) throw std::bad_alloc();
  lines_ = longer;
}

void CurlHeaders::AddHeaders(const HeaderMap& headers) {
  for (const auto& [name, value] : headers) AddHeader(name, value);
}

}  // namespace Http::Curl
