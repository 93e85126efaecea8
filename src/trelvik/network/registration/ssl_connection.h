#pragma once

#include <memory>

#include "trelvik/core/error.h"
#include "trelvik/network/registration/rpc_connection.h"

namespace OrvelStorage::RegServer {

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

}  // namespace OrvelStorage::RegServer
