#include "trelvik/network/registration/connection.h"

#include <chrono>

#include "trelvik/core/secret.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/http/curl_handle.h"
#include "trelvik/network/http/errors.h"
#include "trelvik/network/http/global_options.h"
#include "trelvik/network/http/request_limits.h"
#include "trelvik/network/registration/errors.h"
#include "trelvik/network/registration/utils.h"
#include "trelvik/network/sockets/host_text.h"

namespace OrvelStorage::RegServer {
namespace {

void CheckCaFile(const std::string& path) {
  Common::Error reason;
  try {
    if (!Http::ReadCaFile(path).empty()) return;
  } catch (const Common::Error& error) {
    reason = error;
  }
  throw Common::Error(LINE_TAG, XmlRpc::kSystemError,
                      Core::FormatString(u"Can't read CA file bundle: {0}", path))
      .SetCause(reason);
}

class ConnectionCache {
 public:
  static ConnectionCache& Instance() {
    static ConnectionCache cache;
    return cache;
  }

  // Null when there is no connection for that key.
  std::unique_ptr<RpcRequest> Take(const std::string& key) {
    const std::lock_guard lock(mutex_);
    return key == key_ ? std::move(connection_) : nullptr;
  }

  void Keep(const std::string& key, std::unique_ptr<RpcRequest> connection) {
    const std::lock_guard lock(mutex_);
    Common::Wipe(key_);
    key_ = key;
    connection_ = std::move(connection);
  }

  void CloseConnection() {
    const std::lock_guard lock(mutex_);
    connection_.reset();
    Common::Wipe(key_);
  }

 private:
  // At exit things end in the reverse order of their start, and closing the last connection needs
  // OpenSSL: so that must start first.
  ConnectionCache() { Http::Curl::InitializeLibrary(); }

  std::mutex mutex_;
  std::string key_;
  std::unique_ptr<RpcRequest> connection_;
};

}  // namespace

// One libcurl handle, which keeps its connection open between calls.
class SslConnection::Session {
 public:
  explicit Session(const Endpoint& endpoint) {
    options_.SetVerifyHost(true);
    options_.SetProxySettings(endpoint.Proxy);
    if (endpoint.CaPath.empty()) {
      options_.SetCustomCACertificates(Http::EnumSystemCACertificates);
    } else {
      CheckCaFile(endpoint.CaPath);
      options_.SetCACertificatesLocation(endpoint.CaPath);
    }
    options_.Set(handle_);
    // Unlike the web servers, this one never redirects, and no address of it bypasses the proxy.
    handle_.Set(CURLOPT_FOLLOWLOCATION, 0L);
    handle_.ProxyAll();
    handle_.SetTarget("https://" + Network::JoinHostAndPort(endpoint.Address, endpoint.Port),
                      endpoint.Port);
    headers_.AddHeader("Content-Type", "text/xml");
    handle_.Set(CURLOPT_HTTPHEADER, headers_.Get());
  }

  XmlRpc::MethodResponse Call(const XmlRpc::MethodCall& call) {
    std::string body = XmlRpc::FormatCall(call);
    const Common::WipeOnExit wipe(body);
    handle_.SetBody(body);
    Http::TransportResult result;
    if (const CURLcode failure = handle_.Perform(result); failure != CURLE_OK) {
      throw Common::Error(LINE_TAG, XmlRpc::kTransportError, handle_.DescribeFailure(failure));
    }
    if (result.Status != Http::kOk) {
      throw Common::Error(
          LINE_TAG, XmlRpc::kTransportError,
          Core::FormatString("The server answered with HTTP status {0}.", result.Status));
    }
    return XmlRpc::ParseResponse(result.Body);
  }

  bool HasReachedServer() const { return handle_.HasReachedServer(); }

 private:
  Http::Curl::GlobalOptions options_;
  Http::Curl::CurlHeaders headers_;
  Http::Curl::Handle handle_;
};

SslConnection::SslConnection(Endpoint endpoint) : endpoint_(std::move(endpoint)) {}

SslConnection::~SslConnection() = default;

void SslConnection::Connect() {
  Disconnect();
  session_ = std::make_unique<Session>(endpoint_);
}

void SslConnection::Disconnect() { session_.reset(); }

bool SslConnection::HasReachedServer() const {
  return session_ != nullptr && session_->HasReachedServer();
}

XmlRpc::Value SslConnection::Execute(const XmlRpc::MethodCall& call) {
  Common::Error fault;
  try {
    XmlRpc::MethodResponse response = session_->Call(call);
    if (!response.IsFault) return std::move(response.Result);
    fault = Utils::CheckServerResponse(response.Result);
  } catch (const Common::Error& failure) {
    throw ConnectionError(LINE_TAG, failure.Head()->GetText());
  }
  throw fault;
}

Common::Error SslConnection::ConnectionError(Common::LineTag tag,
                                             Common::StringView description) const {
  const Common::ErrorField address("address", endpoint_.Address);
  const Common::ErrorField port("port", endpoint_.Port);
  const Network::HttpProxySettings& proxy = endpoint_.Proxy;
  if (proxy.Host.empty()) return {tag, kCallFailed, description, {address, port}};
  return {tag,
          kCallFailed,
          description,
          {address, port, {"proxyAddress", proxy.Host}, {"proxyPort", proxy.Port}}};
}

XmlRpc::Value ConnectionWithRetries::Execute(const XmlRpc::MethodCall& call) {
  Common::Error last_error;
  const auto start = std::chrono::steady_clock::now();
  auto limit = Http::request_limits.Attempts;
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    if (attempt > 0 && std::chrono::steady_clock::now() - start >= limit) break;
    try {
      if (!IsConnected()) Connect();
      return inner_->Execute(call);
    } catch (const Common::Error& error) {
      limit = inner_->HasReachedServer() ? Http::request_limits.Attempts
                                         : Http::request_limits.AttemptsToConnect;
      Disconnect();
      last_error = error;
    }
  }
  throw Common::Error(LINE_TAG, kServerUnavailable,
                      TEXT_ERROR_ORVELSTORAGE_CERTIFICATION_SERVER_UNAVAILABLE)
      .SetCause(last_error);
}

ConnectionPool::ConnectionPool(std::string key, ConnectionMaker make_connection, uint32_t keep_ms)
    : key_(std::move(key)), make_connection_(std::move(make_connection)), keep_ms_(keep_ms) {}

ConnectionPool::~ConnectionPool() { Common::Wipe(key_); }

void ConnectionPool::CloseKeptConnection() { ConnectionCache::Instance().CloseConnection(); }

XmlRpc::Value ConnectionPool::Execute(const XmlRpc::MethodCall& call) {
  ConnectionCache& cache = ConnectionCache::Instance();
  std::unique_ptr<RpcRequest> connection = cache.Take(key_);
  if (!connection) connection = make_connection_();
  XmlRpc::Value result = connection->Execute(call);

  const std::lock_guard lock(timer_mutex_);
  if (close_timer_) close_timer_->Stop();
  cache.Keep(key_, std::move(connection));
  close_timer_ = std::make_unique<Common::Timeout>([&cache] { cache.CloseConnection(); }, keep_ms_,
                                                   Common::Timeout::Mode::Synchronous);
  return result;
}

}  // namespace OrvelStorage::RegServer
