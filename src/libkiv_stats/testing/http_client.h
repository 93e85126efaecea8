#pragma once

#include <string>
#include <string_view>

#include "libkiv_io/socket.h"
#include "libkiv_io/testing/co_test.h"

inline kiv_netaddr AnyLoopbackPort() {
  return {.family = kiv_netaddr::family_type::ipv4, .address = {127, 0, 0, 1}};
}

// A connection on which `text` has been sent.
inline kiv_co_file_ptr Send(const kiv_netaddr& address, std::string_view text) {
  kiv_co_file_ptr socket;
  EXPECT_EQ(kiv_co_connect(address, socket), KIV_OK);
  EXPECT_TRUE(kiv_co_file_write(*socket, text.data(), text.size()).ok());
  return socket;
}

// All that comes until the peer has closed the connection, in whatever way.
inline std::string ReadToEnd(kiv_co_file& socket) {
  std::string text;
  char buffer[4096];
  while (const size_t count = socket.read(buffer, sizeof buffer, 0, KIV_IO_PARTIAL).count())
    text.append(buffer, count);
  return text;
}
