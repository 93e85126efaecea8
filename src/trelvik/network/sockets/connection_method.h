#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "trelvik/core/error.h"
#include "trelvik/network/sockets/address.h"
#include "trelvik/network/sockets/proxy_settings.h"
#include "trelvik/network/sockets/stream_socket.h"

namespace Network {

// A way to open TCP streams. Threads may share it.
class ConnectionEstablishmentMethod {
 public:
  virtual ~ConnectionEstablishmentMethod() = default;

  // Blocks until `stream` is a new interruptible socket, or returns kCannotConnect and leaves it
  // alone: ExplainFailure (route_text.h) explains that error. Throws only when the system gives no
  // pipe (kCannotCreatePipe) or no thread for a timer.
  [[nodiscard]] virtual Common::Error ConnectTo(const Socket::Address& address, uint32_t timeout_ms,
                                                std::unique_ptr<StreamSocket>& stream) const = 0;
  [[nodiscard]] virtual Common::Error ConnectTo(const std::string& host, uint32_t port,
                                                uint32_t timeout_ms,
                                                std::unique_ptr<StreamSocket>& stream) const = 0;
};

// Connects by itself. Each address of a host gets the whole time-out, and 0 is no limit.
std::unique_ptr<ConnectionEstablishmentMethod> MakeDirectConnection();

// Asks the proxy for a tunnel. Of its addresses, the one that was reached last comes first; each
// gets the whole time-out, which covers connecting there and the answer. Throws
// kCannotResolveProxy.
std::unique_ptr<ConnectionEstablishmentMethod> MakeOverHttpProxyConnection(
    const HttpProxySettings& settings);

}  // namespace Network
