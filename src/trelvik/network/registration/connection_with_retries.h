#pragma once

#include <memory>
#include <utility>

#include "trelvik/network/registration/rpc_connection.h"

namespace OrvelStorage::RegServer {

// Gives each call up to ten attempts without a pause, each failed one followed by a new connection.
// None begins once the time for attempts is over (http/request_limits.h), which comes sooner for a
// server that gives no connection. The server's faults count
// as failures too.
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

}  // namespace OrvelStorage::RegServer
