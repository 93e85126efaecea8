#include "trelvik/core/text/format_string.h"
#include "trelvik/network/errors.h"
#include "trelvik/network/sockets/connection_method.h"
#include "trelvik/network/sockets/interruptible_socket.h"
#include "trelvik/network/sockets/tcp_socket.h"

namespace Network {
namespace {

Common::Error MakeStream(TCPSocket&& attempt, const std::string& target,
                         std::unique_ptr<StreamSocket>& stream) {
  if (!attempt.GetSocket().IsValid()) {
    return {LINE_TAG,
            kCannotConnect,
            Core::FormatString(u"Failed to make a TCP socket connected to {0}", target),
            {{"connectError", attempt.ConnectError()}}};
  }
  stream = CreateInterruptibleSocket(attempt.GetSocket().Release());
  return Common::Success;
}

class DirectConnection final : public ConnectionEstablishmentMethod {
 public:
  Common::Error ConnectTo(const Socket::Address& address, uint32_t timeout_ms,
                          std::unique_ptr<StreamSocket>& stream) const override {
    return MakeStream(TCPSocket(address, timeout_ms), address.ToString(), stream);
  }

  Common::Error ConnectTo(const std::string& host, uint32_t port, uint32_t timeout_ms,
                          std::unique_ptr<StreamSocket>& stream) const override {
    return MakeStream(TCPSocket(host, port, timeout_ms), host, stream);
  }
};

}  // namespace

std::unique_ptr<ConnectionEstablishmentMethod> MakeDirectConnection() {
  return std::make_unique<DirectConnection>();
}

}  // namespace Network
