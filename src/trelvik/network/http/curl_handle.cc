#include "trelvik/network/http/curl_handle.h"

#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <new>
#include <system_error>

#include "platform/freed_memory.h"
#include "trelvik/core/secret.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/trim.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/logging/log.h"
#include "trelvik/network/http/curl_info.h"
#include "trelvik/network/http/curl_trace.h"
#include "trelvik/network/http/errors.h"
#include "trelvik/network/http/header_line.h"
#include "trelvik/network/http/reached_addresses.h"
#include "trelvik/network/http/request_limits.h"
#include "trelvik/network/sockets/address.h"
#include "trelvik/network/sockets/host_text.h"
#include "trelvik/network/sockets/own_failure.h"
#include "trelvik/network/sockets/route_text.h"
#include "trelvik/network/sockets/tcp_socket.h"

namespace Http::Curl {
namespace {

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

int DebugCallback(CURL* easy, curl_infotype kind, char* data, size_t size, void*) try {
  const bool redirected = InfoOrZero<long>(easy, CURLINFO_REDIRECT_COUNT) > 0;
  const std::string line = TraceLine(kind, {data, size}, redirected);
  if (!line.empty()) {
    Log(LOG_TAG, Logging::kDebug, Logging::Channel(kLogChannel), "%s", line.c_str());
  }
  return 0;
} catch (const std::bad_alloc&) {
  return 0;
}

std::string PartOf(CURLU* url, CURLUPart part, unsigned flags = 0) {
  char* text = nullptr;
  if (curl_url_get(url, part, &text, flags) != CURLUE_OK) return {};
  const std::unique_ptr<char, decltype(&curl_free)> owner(text, curl_free);
  return text;
}

// "scheme://host:port".
std::string ServerPart(const std::string& url) {
  const size_t scheme = url.find("://");
  const size_t host = scheme == std::string::npos ? 0 : scheme + 3;
  return Network::WithoutUsers(url.substr(0, url.find_first_of("/?#", host)));
}

std::string AddressText(const curl_sockaddr& from_libcurl) {
  Socket::Address address{.Length = from_libcurl.addrlen};
  std::memcpy(&address.Storage, &from_libcurl.addr, from_libcurl.addrlen);
  return address.ToString();
}

CURL* MakeEasyHandle() {
  InitializeLibrary();
  if (CURL* easy = curl_easy_init()) return easy;
  throw Common::Error(LINE_TAG, kCannotInitializeCurl, "Failed to initialize curl handle");
}

}  // namespace

void InitializeLibrary() {
  // libcurl leaves logins in what it frees. A failure shows when the first object is made.
  [[maybe_unused]] static const CURLcode result =
      curl_global_init_mem(CURL_GLOBAL_DEFAULT, std::malloc, Platform::FreeWiped,
                           Platform::ReallocateWiped, strdup, std::calloc);
}

Handle::Handle() : easy_(MakeEasyHandle()), progress_(easy_) {
  Set(CURLOPT_PROTOCOLS_STR, "http,https");
  // The library that libcurl uses for HTTP/2 leaves requests, logins and all, in what it frees.
  Set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
  Set(CURLOPT_CONNECTTIMEOUT, static_cast<long>(request_limits.Connecting.count()));
  Set(CURLOPT_TIMEOUT, static_cast<long>(request_limits.Total.count()));
  // Else libcurl changes the signal handlers of the whole process during each transfer.
  Set(CURLOPT_NOSIGNAL, 1L);
  Set(CURLOPT_ERRORBUFFER, error_text_);
  Set(CURLOPT_WRITEFUNCTION, WriteCallback);
  Set(CURLOPT_HEADERFUNCTION, HeaderCallback);
  Set(CURLOPT_HEADERDATA, this);
  Set(CURLOPT_OPENSOCKETFUNCTION, OpenSocketCallback);
  Set(CURLOPT_OPENSOCKETDATA, this);
  Set(CURLOPT_XFERINFOFUNCTION, ProgressCallback);
  Set(CURLOPT_XFERINFODATA, this);
  Set(CURLOPT_NOPROGRESS, 0L);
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

void Handle::SetTarget(const std::string& url, uint32_t port) {
  url_ = url;
  port_ = port;
  Set(CURLOPT_URL, url);
  if (port != ServerAddress::kUnknownPort) Set(CURLOPT_PORT, static_cast<long>(port));
}

void Handle::SetProxy(const Network::HttpProxySettings& proxy) {
  proxy_ = {proxy.Host, proxy.Port};
  // Unlike no text at all, the empty one keeps libcurl from asking the environment.
  Set(CURLOPT_PROXY, proxy.Host.empty() ? "" : Network::JoinHostAndPort(proxy.Host, proxy.Port));
  Set(CURLOPT_NOPROXY, Network::kThisMachine);
}

void Handle::ProxyAll() {
  reaches_itself_directly_ = false;
  Set(CURLOPT_NOPROXY, "");
}

Network::HttpProxySettings Handle::ProxyInUse() const {
  const bool direct = reaches_itself_directly_ && Network::IsThisMachine(LastServer().Host);
  return direct ? Network::HttpProxySettings() : proxy_;
}

void Handle::SetBody(const std::string& body) {
  Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
  Set(CURLOPT_POSTFIELDS, body.data());
}

CURLcode Handle::Perform(TransportResult& result) {
  Set(CURLOPT_WRITEDATA, &result.Body);
  headers_ = &result.Headers;
  PreferReachedAddress();
  progress_.Start();
  result_ = CURLE_OK;
  has_socket_ = false;
  own_failure_ = 0;
  tried_address_.clear();
  const CURLcode code = result_ = curl_easy_perform(easy_);
  if (code != CURLE_COULDNT_CONNECT) own_failure_ = 0;
  if (Network::IsOutOfResources(own_failure_)) return CURLE_FAILED_INIT;
  if (code == CURLE_OPERATION_TIMEDOUT) {
    const RequestProgress::Stage stage = progress_.GetStage();
    if (stage == RequestProgress::Stage::Connecting) return CURLE_COULDNT_CONNECT;
    if (stage != RequestProgress::Stage::Resolving) return code;
    return ProxyInUse().Host.empty() ? CURLE_COULDNT_RESOLVE_HOST : CURLE_COULDNT_RESOLVE_PROXY;
  }
  if (code != CURLE_OK) return code;
  NoteSlowConnection();
  result.Status = InfoOrZero<long>(easy_, CURLINFO_RESPONSE_CODE);
  result.TotalTime = InfoOrZero<double>(easy_, CURLINFO_TOTAL_TIME);
  return CURLE_OK;
}

Handle::Server Handle::FirstHop() const {
  const Network::HttpProxySettings proxy = ProxyInUse();
  return proxy.Host.empty() ? LastServer() : Server{proxy.Host, proxy.Port};
}

void Handle::PreferReachedAddress() {
  const auto [host, port] = FirstHop();
  const std::string entry = AddressesInBestOrder(host, port);
  addresses_.reset(entry.empty() ? nullptr : curl_slist_append(nullptr, entry.c_str()));
  Set(CURLOPT_RESOLVE, addresses_.get());
}

void Handle::NoteSlowConnection() const {
  constexpr curl_off_t kSlowUs = 1'000'000;
  const curl_off_t resolved = InfoOrZero<curl_off_t>(easy_, CURLINFO_NAMELOOKUP_TIME_T);
  const curl_off_t connected = InfoOrZero<curl_off_t>(easy_, CURLINFO_CONNECT_TIME_T);
  const char* address = InfoOrZero<char*>(easy_, CURLINFO_PRIMARY_IP);
  if (connected - resolved < kSlowUs || address == nullptr) return;
  const auto [host, port] = FirstHop();
  NoteReachedAddress(host, port, address);
}

size_t Handle::HeaderCallback(char* data, size_t size, size_t count, void* self) try {
  Handle& handle = *static_cast<Handle*>(self);
  if (!handle.progress_.NoteHeader()) return size * count;
  handle.has_socket_ = false;  // for the server of a redirect
  StoreHeaderLine({data, size * count}, *handle.headers_);
  return size * count;
} catch (const std::bad_alloc&) {
  return CURL_WRITEFUNC_ERROR;
}

// What fails in here, such as for lack of descriptors or of a route, libcurl would tell as a peer
// out of reach.
curl_socket_t Handle::OpenSocketCallback(void* self, curlsocktype, curl_sockaddr* address) {
  Handle& handle = *static_cast<Handle*>(self);
  const int type = address->socktype | SOCK_CLOEXEC;
  int error = Network::FindOwnFailure(&address->addr, address->addrlen);
  if (error == 0) {
    const int descriptor = socket(address->family, type, address->protocol);
    if (descriptor >= 0) {
      handle.has_socket_ = true;
      handle.tried_address_ = AddressText(*address);
      handle.progress_.NoteConnection(/*tunnelled=*/!handle.ProxyInUse().Host.empty());
      handle.own_failure_ = 0;
      return descriptor;
    }
    error = errno;
  }
  // Another address of the server may do, as on a machine without IPv6.
  if (!handle.has_socket_) handle.own_failure_ = error;
  return CURL_SOCKET_BAD;
}

// libcurl calls it at least once a second.
int Handle::ProgressCallback(void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t) try {
  Handle& handle = *static_cast<Handle*>(self);
  if (handle.progress_.IsNoticeDue()) {
    const Common::String notice = handle.progress_.MakeNotice(handle.DescribeRoute());
    Log(LOG_TAG, Logging::kWarning, "%s", Common::ConvertToUtf8(notice).c_str());
  }
  return 0;
} catch (const std::bad_alloc&) {
  return 0;
}

bool Handle::HasReachedServer() const {
  return progress_.GetStage() == RequestProgress::Stage::Answering;
}

bool Handle::IsRedirected() const {
  return result_ != CURLE_UNSUPPORTED_PROTOCOL &&
         InfoOrZero<long>(easy_, CURLINFO_REDIRECT_COUNT) > 0;
}

Handle::Server Handle::LastServer() const {
  const char* last = IsRedirected() ? InfoOrZero<char*>(easy_, CURLINFO_EFFECTIVE_URL) : nullptr;
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
  if (!url || curl_url_set(url.get(), CURLUPART_URL, last != nullptr ? last : url_.c_str(), 0) !=
                  CURLUE_OK) {
    return {Network::HostOfUrl(url_), port_};
  }
  const std::string port = PartOf(url.get(), CURLUPART_PORT, CURLU_DEFAULT_PORT);
  const std::string host = Network::WithoutBrackets(PartOf(url.get(), CURLUPART_HOST));
  const bool is_target = last == nullptr && port_ != ServerAddress::kUnknownPort;
  return {host, is_target ? port_ : static_cast<uint32_t>(std::strtoul(port.c_str(), nullptr, 10))};
}

Common::String Handle::DescribeRoute() const {
  const auto [host, port] = LastServer();
  return Network::DescribeRoute(Network::JoinHostAndPort(host, port), ProxyInUse());
}

Common::String Handle::DescribeFailure(CURLcode failure) const {
  const Common::String reason = ExplainFailure(failure);
  return Core::FormatString(TEXT_ERROR_HTTP_TRANSFER, DescribeRoute()) + u'\n' +
         (reason.empty() ? Common::ConvertFromUtf8(ErrorText()) : reason);
}

// What was met, without libcurl's "Recv failure: " or "error:0A00010B:SSL routines::".
std::string Handle::ShortErrorText() const {
  std::string_view text = error_text_;
  text = text.substr(0, text.find(" in connection to "));
  // The peer has hung up.
  if (text.ends_with("SSL_ERROR_SYSCALL")) return std::generic_category().message(ECONNRESET);
  if (const size_t colon = text.rfind(':'); colon != text.npos) text.remove_prefix(colon + 1);
  return Core::Trim(text);
}

Common::String Handle::ExplainBreak() const {
  switch (progress_.GetStage()) {
    case RequestProgress::Stage::Tunnelling:
      return Core::FormatString(TEXT_HTTP_PROXY_IS_SILENT);
    case RequestProgress::Stage::Answering:
      return Core::FormatString(TEXT_NETWORK_LINK_BROKE, ShortErrorText());
    default:
      return Network::ExplainFailedHandshake(ShortErrorText()) +
             (ProxyInUse().Host.empty() ? DoubtAddress() : Common::String());
  }
}

// Whoever has been led to a stranger by a wrong address would look at the firewall in vain.
Common::String Handle::DoubtAddress() const {
  const std::string name = FirstHop().Host;
  if (own_failure_ != 0 || tried_address_.empty() || tried_address_ == name ||
      Network::IsThisMachine(name)) {
    return {};
  }
  return u'\n' + Core::FormatString(TEXT_NETWORK_WRONG_ADDRESS, name, tried_address_);
}

// libcurl does not say which one it means.
std::string Handle::MalformedAddress() const {
  const auto is_beyond_ascii = [](unsigned char byte) { return byte > 0x7F; };
  const Network::HttpProxySettings proxy = ProxyInUse();
  if (std::any_of(proxy.Host.begin(), proxy.Host.end(), is_beyond_ascii)) {
    return Network::JoinHostAndPort(proxy.Host, proxy.Port);
  }
  const long redirects = InfoOrZero<long>(easy_, CURLINFO_REDIRECT_COUNT);
  curl_header* location = nullptr;
  const bool redirected = redirects > 0 && curl_easy_header(easy_, "Location", 0, CURLH_HEADER,
                                                            redirects - 1, &location) == CURLHE_OK;
  return ServerPart(redirected ? location->value : url_);
}

int Handle::WhyNotConnected() const {
  if (own_failure_ != 0) return own_failure_;
  const auto error = static_cast<int>(InfoOrZero<long>(easy_, CURLINFO_OS_ERRNO));
  if (error == 0 || error == EINPROGRESS) return ETIMEDOUT;
  if (!Network::IsOwnFailure(error)) return error;
  // libcurl does not tell a router's refusal from one by this machine's security policy.
  constexpr uint32_t kPatienceMs = 1000;
  const auto [host, port] = FirstHop();
  const int again = TCPSocket(Network::WithoutBrackets(host), port, kPatienceMs).ConnectError();
  return again != 0 ? again : EHOSTUNREACH;
}

Common::String Handle::ExplainFailure(CURLcode failure) const {
  const auto [host, port] = LastServer();
  const long proxy_status = InfoOrZero<long>(easy_, CURLINFO_HTTP_CONNECTCODE);
  if (proxy_status >= kMultipleChoices) return Network::ExplainProxyRefusal(proxy_status, port);
  const bool is_direct = ProxyInUse().Host.empty();
  switch (failure) {
    case CURLE_COULDNT_RESOLVE_PROXY:
      return Network::ExplainUnresolved(proxy_.Host, proxy_);
    case CURLE_COULDNT_RESOLVE_HOST:
      return Network::ExplainUnresolved(host, {});
    case CURLE_COULDNT_CONNECT: {
      if (is_direct) {
        const Common::String misled = Network::ExplainAddresses(host, own_failure_ != 0);
        if (!misled.empty()) return misled;
      }
      return Network::ExplainNoConnection(WhyNotConnected(), Network::JoinHostAndPort(host, port),
                                          ProxyInUse()) +
             DoubtAddress();
    }
    case CURLE_FAILED_INIT:
      if (own_failure_ == 0) return {};
      return Network::ExplainNoConnection(own_failure_, Network::JoinHostAndPort(host, port),
                                          ProxyInUse());
    case CURLE_OPERATION_TIMEDOUT:
      return progress_.Explain();
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_GOT_NOTHING:
    case CURLE_SEND_ERROR:
    case CURLE_RECV_ERROR:
      return ExplainBreak();
    case CURLE_PEER_FAILED_VERIFICATION: {
      TextFromMessageFile advice =
          blames_system_store_ ? TEXT_NETWORK_SYSTEM_STORE_ADVICE : TEXT_NETWORK_CERTIFICATE_ADVICE;
      // libcurl has no result of its own for the certificate of another server.
      if (std::strstr(ErrorText(), " target ") != nullptr) {
        advice = TEXT_NETWORK_OTHER_NAME_ADVICE;
      }
      return Core::FormatString(TEXT_NETWORK_CERTIFICATE_REFUSED, ErrorText(),
                                GetTextFromMessageFile(advice)) +
             (is_direct ? DoubtAddress() : Common::String());
    }
    case CURLE_URL_MALFORMAT:
      return Core::FormatString(TEXT_HTTP_MALFORMED_ADDRESS, MalformedAddress());
    case CURLE_UNSUPPORTED_PROTOCOL:
      if (InfoOrZero<long>(easy_, CURLINFO_REDIRECT_COUNT) == 0) return {};
      return Core::FormatString(TEXT_HTTP_REDIRECTED_OFF_HTTPS);
    default:
      return {};
  }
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
