// How one call reaches the registration server: over a connection (SslConnection) that is made anew
// for each further attempt (ConnectionWithRetries), and kept for the next call (ConnectionPool).
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "trelvik/core/error.h"
#include "trelvik/core/non_copyable.h"
#include "trelvik/core/threads/timeout.h"
#include "trelvik/network/registration/xml_rpc.h"
#include "trelvik/network/sockets/proxy_settings.h"

namespace OrvelStorage::RegServer {

// Where a registration server is, and how it is reached and verified.
struct Endpoint {
  std::string Address;
  uint32_t Port = 0;
  Network::HttpProxySettings Proxy;
  std::string CaPath;  // empty: the authorities that the operating system trusts
};

// Something that makes calls, on the caller's thread.
class RpcRequest : Common::NonCopyable {
 public:
  virtual ~RpcRequest() = default;

  // The call's result. A fault is thrown as Common::Error, like any other failure.
  virtual XmlRpc::Value Execute(const XmlRpc::MethodCall& call) = 0;
};

class RpcConnection : public RpcRequest {
 public:
  virtual bool IsConnected() const = 0;
  // Starts afresh. Throws Common::Error.
  virtual void Connect() = 0;
  virtual void Disconnect() = 0;
  // Whether the last call since Connect got as far as an encrypted connection.
  virtual bool HasReachedServer() const = 0;
};

// XML-RPC over one kept HTTPS connection, directly or through the endpoint's proxy. A call may take
// 20 seconds to connect and 120 in all.
class SslConnection final : public RpcConnection {
 public:
  explicit SslConnection(Endpoint endpoint);
  ~SslConnection() override;

  // Only when connected. Throws kCertificatesLimitExceeded or kCallFailed.
  XmlRpc::Value Execute(const XmlRpc::MethodCall& call) override;

  bool IsConnected() const override { return session_ != nullptr; }
  // Only prepares: the first call opens the connection. Throws XmlRpc::kSystemError when the CA
  // file is of no use.
  void Connect() override;
  void Disconnect() override;
  bool HasReachedServer() const override;

 private:
  class Session;

  Common::Error ConnectionError(Common::LineTag tag, Common::StringView description) const;

  Endpoint endpoint_;
  std::unique_ptr<Session> session_;
};

// Gives each call up to ten attempts without a pause, each failed one followed by a new connection.
// None begins once the time for attempts is over (http/request_limits.h), which comes sooner for a
// server that gives no connection. The server's faults count as failures too.
class ConnectionWithRetries final : public RpcConnection {
 public:
  static constexpr int kAttempts = 10;

  explicit ConnectionWithRetries(std::unique_ptr<RpcConnection> inner) : inner_(std::move(inner)) {}

  // Connects when necessary. Throws kServerUnavailable.
  XmlRpc::Value Execute(const XmlRpc::MethodCall& call) override;

  bool IsConnected() const override { return inner_->IsConnected(); }
  void Connect() override { inner_->Connect(); }
  void Disconnect() override { inner_->Disconnect(); }
  bool HasReachedServer() const override { return inner_->HasReachedServer(); }

 private:
  std::unique_ptr<RpcConnection> inner_;
};

// Makes its calls over the one connection that the process keeps from its last successful call, if
// that was made for the same key, and else over a new one. No two calls share a connection at the
// same time, so any thread may call.
//
// The kept connection is closed `keep_ms` after this pool's last successful call. If the pool ends
// sooner, it stays until it is taken or replaced.
class ConnectionPool final : public RpcRequest {
 public:
  using ConnectionMaker = std::function<std::unique_ptr<RpcRequest>()>;

  static constexpr uint32_t kKeepMilliseconds = 30000;

  ConnectionPool(std::string key, ConnectionMaker make_connection,
                 uint32_t keep_ms = kKeepMilliseconds);

  ~ConnectionPool() override;

  XmlRpc::Value Execute(const XmlRpc::MethodCall& call) override;

  // Closes the kept connection, whichever pool it is from, and wipes its key.
  static void CloseKeptConnection();

 private:
  std::string key_;  // may hold a password
  const ConnectionMaker make_connection_;
  const uint32_t keep_ms_;

  std::mutex timer_mutex_;
  std::unique_ptr<Common::Timeout> close_timer_;
};

}  // namespace OrvelStorage::RegServer
