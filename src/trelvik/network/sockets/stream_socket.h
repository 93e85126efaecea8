#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "trelvik/core/non_copyable.h"
#include "trelvik/network/sockets/socket.h"

namespace Network {

// A connected byte stream. One thread uses it; only Cancel may come from others. Failures are
// results, never exceptions or signals.
class StreamSocket : Common::NonCopyable {
 public:
  enum class Type : uint8_t { Plain = 0, Interruptible = 2 };

  // When Receive returns: once both buffers are full, or with the first bytes that arrive.
  enum class Fill { Whole, Partial };

  virtual ~StreamSocket() = default;

  // Sends the buffers as one gathered write; true when every byte was accepted.
  virtual bool Send(std::string_view first, std::string_view second = {},
                    std::string_view third = {}) = 0;

  // Fills `first`, then `second`, and returns the number of bytes. It is short of the whole also
  // when the peer has closed or the connection has failed.
  virtual size_t Receive(std::span<char> first, std::span<char> second = {},
                         Fill fill = Fill::Whole) = 0;

  // Makes the present or next wait of Send, and that of Receive, fail. False when the stream
  // cannot be cancelled.
  virtual bool Cancel() = 0;

  virtual Type GetType() const = 0;

  bool SetNoSendDelay(bool on);
  bool EnableKeepAlive();

  // Tells the peer that nothing more will be sent.
  void Shutdown();

  // Gives the connection up, for another stream to continue: `bytes` becomes the type code.
  void Serialize(std::vector<uint8_t>& bytes, SocketDescriptor& descriptor);

  Socket& GetSocket() { return socket_; }

 protected:
  explicit StreamSocket(Socket socket) : socket_(std::move(socket)) {}

 private:
  Socket socket_;
};

}  // namespace Network
