#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "trelvik/network/sockets/address.h"
#include "trelvik/network/sockets/stream_socket.h"

// A blocking TCP stream. Send and Receive are one system call each, and cannot be cancelled.
//
// The constructors connect, and GetSocket().IsValid() tells whether they could; if not,
// ConnectError is the errno of the last attempt. A time-out of 0 is no limit.
class TCPSocket final : public Network::StreamSocket {
 public:
  TCPSocket(const Socket::Address& address, uint32_t timeout_ms);
  // Tries the host's addresses in the resolver's order, each for the whole time-out.
  TCPSocket(const std::string& host, uint32_t port, uint32_t timeout_ms);
  ~TCPSocket() override { Close(); }

  int ConnectError() const { return connect_error_; }

  // Shuts the stream down and closes the socket.
  void Close();

  bool Send(std::string_view first, std::string_view second = {},
            std::string_view third = {}) override;
  size_t Receive(std::span<char> first, std::span<char> second = {},
                 Fill fill = Fill::Whole) override;
  bool Cancel() override { return false; }
  Type GetType() const override { return Type::Plain; }

 private:
  TCPSocket(const std::vector<Socket::Address>& addresses, uint32_t timeout_ms);

  int connect_error_ = 0;
};
