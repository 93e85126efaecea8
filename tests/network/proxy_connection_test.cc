#include <chrono>
#include <future>

#include "tests/network/service_test.h"
#include "trelvik/network/errors.h"
#include "trelvik/network/sockets/connection_method.h"
#include "trelvik/network/sockets/interruptible_socket.h"
#include "trelvik/network/testing/listener.h"

namespace TestSupport {
namespace {

using namespace std::chrono_literals;
using Stream = std::unique_ptr<Network::StreamSocket>;

constexpr uint32_t kPatience = 60000;

Common::Error Tunnel(const Network::HttpProxySettings& proxy, const StandIn::Address& target,
                     Stream& stream, uint32_t timeout_ms = kPatience) {
  const Socket::Address address = ResolveAddress(target.Host, target.Port).at(0);
  return Network::MakeOverHttpProxyConnection(proxy)->ConnectTo(address, timeout_ms, stream);
}

// The beginning of what the plain web server at the other end answers.
std::string Greeting(Network::StreamSocket& stream) {
  stream.Send("GET / HTTP/1.1\r\nHost: h\r\n\r\n");
  std::string answer(12, '\0');
  answer.resize(stream.Receive(answer));
  return answer;
}

TEST(ProxyConnection, TinyproxyOpensATunnelForTheRightLoginOnly) {
  const Service service(kTinyproxy);
  const StandIn::Address plain = service.AddressOf("plain");
  Network::HttpProxySettings proxy = service.Proxy();
  Stream stream;
  ASSERT_FALSE(Tunnel(proxy, plain, stream));
  EXPECT_EQ(Greeting(*stream), "HTTP/1.1 200");

  proxy.Password = "wrong";
  const Common::Error refused = Tunnel(proxy, plain, stream);
  EXPECT_EQ(CodesOf(refused), Codes{Network::kCannotConnect});
  EXPECT_EQ(TextOf(refused), "Failed to issue http proxy CONNECT to " + plain.Host);
}

TEST(ProxyConnection, AnIpv6TargetStandsInBrackets) {
  if (StandIn::RanInOwnNetwork()) return;
  const Service service(R"({"storage": [{"address": "::1"}]})");
  Stream stream;
  ASSERT_FALSE(Tunnel(service.Proxy(), service.Gateway(), stream));
  stream.reset();
  ASSERT_TRUE(service.WaitFor("gateway.connections"));
  EXPECT_EQ(service.Log("gateway")[0]["target"], "[::1]:" + std::to_string(service.Gateway().Port));
}

TEST(ProxyConnection, OnlyAComplete200IsATunnel) {
  const Service service;
  const std::pair<std::string, bool> answers[] = {
      {R"(HTTP/1.0 200 \r\n\r\n)", true},
      {R"(HTTP/1.1 200 Fine\r\nA: \r\nB: b\r\n\r\n)", true},
      {R"(HTTP/1.1 200\r\nA: b\r\n\r\n)", false},
      {R"(http/1.1 200 OK\r\n\r\n)", false},
      {R"(HTTP/1.1 403 No\r\n\r\n)", false},
      {"HTTP/1.1 2", false},
  };
  for (const auto& [raw, accepted] : answers) {
    service.SetFaults(R"([{"server": "proxy", "pieces": 3, "raw": ")" + raw + "\"}]");
    Stream stream;
    EXPECT_EQ(!Tunnel(service.Proxy(), service.AddressOf("plain"), stream), accepted) << raw;
    EXPECT_EQ(stream ? Greeting(*stream) : "", accepted ? "HTTP/1.1 200" : "") << raw;
  }

  service.SetFaults(R"([{"server": "proxy", "after_bytes": 16}])");
  Stream stream;
  EXPECT_TRUE(Tunnel(service.Proxy(), service.AddressOf("plain"), stream));
}

TEST(ProxyConnection, ASilentProxyCostsTheTimeOut) {
  const Service service(R"({"faults": [{"server": "proxy", "do": "silence"}]})");
  Stream stream;
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(CodesOf(Tunnel(service.Proxy(), service.Gateway(), stream, 300)),
            Codes{Network::kCannotConnect});
  EXPECT_GE(std::chrono::steady_clock::now() - start, 300ms);
  EXPECT_EQ(stream, nullptr);
  EXPECT_EQ(TextOf(Tunnel(service.Proxy(), service.Gateway(), stream, 0)),
            "Connecting to the proxy has timed out");
}

TEST(ProxyConnection, HeadersThatNeverPauseEndWithTheTimeOutToo) {
  Listener proxy;
  proxy.Listen();
  auto client_left_first = std::async(std::launch::async, [&] {
    const Stream client = CreateInterruptibleSocket(proxy.Accept());
    const auto deadline = std::chrono::steady_clock::now() + 30s;
    const std::string filler(1 << 16, 'x');
    bool connected = client->Send("HTTP/1.1 200 ", filler);
    while (connected && std::chrono::steady_clock::now() < deadline)
      connected = client->Send(filler);
    return !connected;
  });
  Stream stream;
  EXPECT_TRUE(Network::MakeOverHttpProxyConnection({"127.0.0.1", proxy.Address().GetPort()})
                  ->ConnectTo("target", 1, 300, stream));
  EXPECT_TRUE(client_left_first.get());
}

TEST(ProxyConnection, AHostCannotAddLinesToTheRequest) {
  const Service service;
  const StandIn::Address gateway = service.Gateway();
  Stream stream;
  EXPECT_TRUE(Network::MakeOverHttpProxyConnection(service.Proxy())
                  ->ConnectTo(gateway.HostPort + " HTTP/1.1\r\nX: y", 1, kPatience, stream));
  EXPECT_EQ(service.Counter("proxy.requests"), 0);
}

TEST(ProxyConnection, TheProxyItselfMustBeFoundAndReached) {
  if (StandIn::RanInOwnNetwork()) return;
  EXPECT_EQ(CodesThrown([] { Network::MakeOverHttpProxyConnection({"proxy.invalid"}); }),
            Codes{Network::kCannotResolveProxy});
  Stream stream;
  EXPECT_EQ(TextOf(Network::MakeOverHttpProxyConnection({"[::1]", 9})
                       ->ConnectTo("target", 1, kPatience, stream)),
            "Failed to make a TCP socket connected to ::1");
}

}  // namespace
}  // namespace TestSupport
