#include "trelvik/network/registration/connection_pool.h"

#include "trelvik/core/secret.h"
#include "trelvik/network/http/curl_handle.h"

namespace OrvelStorage::RegServer {
namespace {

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
