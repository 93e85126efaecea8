#pragma once

#include <cstdint>
#include <string>

#include "trelvik/core/non_copyable.h"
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

}  // namespace OrvelStorage::RegServer
