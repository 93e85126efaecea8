#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "trelvik/core/error.h"
#include "trelvik/network/sockets/address.h"
#include "trelvik/network/sockets/proxy_settings.h"
#include "trelvik/network/sockets/stream_socket.h"

namespace Network {

// A way to open TCP streams. It has no state that changes, so threads may share it.
class ConnectionEstablishmentMethod {
 public:
  virtual ~ConnectionEstablishmentMethod() = default;

  // Blocks until `stream` is a new interruptible socket, or returns kCannotConnect and leaves it
  // alone. Throws only when the system gives no pipe (kCannotCreatePipe) or no thread for a timer.
  [[nodiscard]] virtual Common::Error ConnectTo(const Socket::Address& address, uint32_t timeout_ms,
                                                std::unique_ptr<StreamSocket>& stream) const = 0;
  [[nodiscard]] virtual Common::Error ConnectTo(const std::string& host, uint32_t port,
                                                uint32_t timeout_ms,
                                                std::unique_ptr<StreamSocket>& stream) const = 0;
};

// Connects by itself. Each address of a host gets the whole time-out, and 0 is no limit.
std::unique_ptr<ConnectionEstablishmentMethod> MakeDirectConnection();

// Asks the proxy, at the first of its addresses, for a tunnel. The time-out covers reaching the
// proxy and its answer. The error of a tunnel that it has not opened has the field "proxyStatus",
// which is 0 unless it has refused with one. Throws kCannotResolveProxy.
std::unique_ptr<ConnectionEstablishmentMethod> MakeOverHttpProxyConnection(
    const HttpProxySettings& settings);

}  // namespace Network
