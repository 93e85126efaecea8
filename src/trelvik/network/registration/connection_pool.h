#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>

#include "trelvik/core/threads/timeout.h"
#include "trelvik/network/registration/rpc_connection.h"

namespace OrvelStorage::RegServer {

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
