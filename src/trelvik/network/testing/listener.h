#pragma once

#include <gtest/gtest.h>

#include "trelvik/network/sockets/address.h"

namespace TestSupport {

// A port of 127.0.0.1 that is ours alone.
class Listener {
 public:
  // It refuses connections until Listen is called.
  Listener() : address_(ResolveAddress("127.0.0.1", 0).at(0)) {
    EXPECT_EQ(bind(socket_.Descriptor(), address_.Raw(), address_.Length), 0);
    getsockname(socket_.Descriptor(), reinterpret_cast<sockaddr*>(&address_.Storage),
                &address_.Length);
  }

  // With a backlog of 0, the second caller waits for ever.
  void Listen(int backlog = 8) { EXPECT_EQ(listen(socket_.Descriptor(), backlog), 0); }

  Network::SocketDescriptor Accept() {
    return Network::SocketDescriptor(accept(socket_.Descriptor(), nullptr, nullptr));
  }

  const Socket::Address& Address() const { return address_; }

 private:
  Socket socket_ = Socket::CreateSocket(AF_INET, SOCK_STREAM, 0);
  Socket::Address address_;
};

}  // namespace TestSupport
