#include <gtest/gtest.h>

#include <future>

#include "trelvik/network/sockets/connection_method.h"
#include "trelvik/network/sockets/route_text.h"
#include "trelvik/network/testing/failures.h"
#include "trelvik/network/testing/listener.h"

namespace {

using TestSupport::Listener;

constexpr uint32_t kPatience = 60000;

// What a proxy is asked, up to the empty line. It then opens the tunnel.
std::string ServeTunnel(Listener& proxy) {
  const Network::SocketDescriptor client = proxy.Accept();
  std::string request;
  for (char byte; !request.ends_with("\r\n\r\n") && read(client.Get(), &byte, 1) == 1;) {
    request += byte;
  }
  constexpr std::string_view kAccepted = "HTTP/1.1 200 OK\r\n\r\n";
  EXPECT_EQ(write(client.Get(), kAccepted.data(), kAccepted.size()), ssize_t{kAccepted.size()});
  return request;
}

// "localhost" is ::1 as well as 127.0.0.1 on most machines, and nobody listens on the first.
TEST(HttpProxyConnection, AnyOfTheProxysAddressesWillDoAndTheHostIsNamedTwice) {
  Listener proxy;
  proxy.Listen();
  const uint16_t port = proxy.Address().GetPort();
  const auto method = Network::MakeOverHttpProxyConnection({"localhost", port, "me", "pw"});
  for (int round = 0; round < 2; ++round) {
    auto request = std::async(std::launch::async, [&] { return ServeTunnel(proxy); });
    std::unique_ptr<Network::StreamSocket> stream;
    EXPECT_FALSE(method->ConnectTo("storage.test", 44445, kPatience, stream));
    EXPECT_EQ(request.get(),
              "CONNECT storage.test:44445 HTTP/1.1\r\nHost: storage.test:44445\r\n"
              "Proxy-Authorization: Basic bWU6cHc=\r\n\r\n");
  }
}

TEST(HttpProxyConnection, AFailureTellsWhoCouldNotBeReachedAndWhy) {
  Listener closed;
  const auto reason_of = [](const Network::ConnectionEstablishmentMethod& method,
                            const Socket::Address& address,
                            const Network::HttpProxySettings& proxy) {
    std::unique_ptr<Network::StreamSocket> stream;
    const Common::Error error = method.ConnectTo(address, 100, stream);
    return Common::ConvertToUtf8(Network::ExplainFailure(error, "host:1", 1, proxy));
  };
  const auto direct = Network::MakeDirectConnection();
  const std::string refused = ": it was refused. Nothing listens there, or a firewall rejects it.";
  EXPECT_EQ(reason_of(*direct, closed.Address(), {}), "No connection to host:1" + refused);

  const Network::HttpProxySettings proxy{"127.0.0.1", closed.Address().GetPort()};
  EXPECT_EQ(
      reason_of(*Network::MakeOverHttpProxyConnection(proxy), ResolveAddress("::1", 1)[0], proxy),
      "No connection to proxy 127.0.0.1:" + std::to_string(proxy.Port) + refused);

  Listener silent;
  silent.Listen(0);
  std::unique_ptr<Network::StreamSocket> fills_the_backlog;
  ASSERT_FALSE(direct->ConnectTo(silent.Address(), kPatience, fills_the_backlog));
  EXPECT_EQ(reason_of(*direct, silent.Address(), {}),
            "No connection to host:1: no answer came. Usually a firewall drops the packets, or "
            "nothing is there.");
}

}  // namespace
