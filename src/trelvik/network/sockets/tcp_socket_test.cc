#include "trelvik/network/sockets/tcp_socket.h"

#include <gtest/gtest.h>
#include <sys/time.h>

#include <chrono>
#include <csignal>

#include "trelvik/core/testing/error_codes.h"
#include "trelvik/network/errors.h"
#include "trelvik/network/sockets/connection_method.h"
#include "trelvik/network/testing/failures.h"
#include "trelvik/network/testing/listener.h"

namespace {

using namespace std::chrono_literals;
using TestSupport::Listener;

constexpr uint32_t kPatience = 60000;

TEST(TcpSocket, SendsGatheredAndReceivesScattered) {
  Listener listener;
  listener.Listen();
  TCPSocket client("localhost", listener.Address().GetPort(), kPatience);
  ASSERT_TRUE(client.GetSocket().IsValid());
  const Network::SocketDescriptor peer = listener.Accept();

  ASSERT_TRUE(client.Send("ab", "", "cde"));
  char echo[5];
  ASSERT_EQ(recv(peer.Get(), echo, sizeof echo, MSG_WAITALL), 5);
  ASSERT_EQ(write(peer.Get(), echo, sizeof echo), 5);
  std::string first(3, '.');
  std::string second(2, '.');
  EXPECT_EQ(client.Receive(first, second), 5u);
  EXPECT_EQ(first + '|' + second, "abc|de");
}

TEST(TcpSocket, AGonePeerFailsTheSendWithoutASignal) {
  Listener listener;
  listener.Listen();
  TCPSocket client(listener.Address(), 0);
  listener.Accept();
  // The first failure reports the reset; it is the second that would raise SIGPIPE.
  while (client.Send("x")) {
  }
  EXPECT_FALSE(client.Send("x"));
}

TEST(TcpSocket, SignalsNeitherEndNorProlongTheTimeOut) {
  Listener listener;
  listener.Listen(0);
  const TCPSocket fills_the_backlog(listener.Address(), kPatience);

  std::signal(SIGALRM, [](int) {});
  itimerval every_10_ms{{0, 10000}, {0, 10000}};
  setitimer(ITIMER_REAL, &every_10_ms, nullptr);
  const auto start = std::chrono::steady_clock::now();
  TCPSocket unanswered(listener.Address(), 300);
  const auto elapsed = std::chrono::steady_clock::now() - start;
  every_10_ms = {};
  setitimer(ITIMER_REAL, &every_10_ms, nullptr);

  EXPECT_FALSE(unanswered.GetSocket().IsValid());
  EXPECT_GE(elapsed, 300ms);
  EXPECT_LT(elapsed, 30s);
}

TEST(DirectConnection, ARefusedPortIsAFailureThatNamesTheTarget) {
  Listener listener;
  const auto direct = Network::MakeDirectConnection();
  std::unique_ptr<Network::StreamSocket> stream;

  const Common::Error refused = direct->ConnectTo(listener.Address(), kPatience, stream);
  EXPECT_EQ(refused.Code(), Network::kCannotConnect);
  EXPECT_EQ(TestSupport::TextOf(refused), "Failed to make a TCP socket connected to 127.0.0.1");
  EXPECT_EQ(stream, nullptr);

  listener.Listen();
  ASSERT_FALSE(direct->ConnectTo("localhost", listener.Address().GetPort(), kPatience, stream));
  EXPECT_EQ(stream->GetType(), Network::StreamSocket::Type::Interruptible);
}

}  // namespace
