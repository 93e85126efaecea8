#include "liborvel_client/session/connection.h"

#include <gtest/gtest.h>
#include <netinet/in.h>

#include <thread>

#include "platform/sockets.h"

namespace {

// The network's end and the client's end of a connection over loopback.
std::pair<Platform::UniqueFd, Platform::UniqueFd> ConnectedSockets() {
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  auto* const native = reinterpret_cast<sockaddr*>(&address);
  const Platform::UniqueFd listener = Platform::OpenSocket(AF_INET, SOCK_STREAM, 0);
  EXPECT_EQ(bind(listener.Get(), native, size) + listen(listener.Get(), 1), 0);
  EXPECT_EQ(getsockname(listener.Get(), native, &size), 0);
  Platform::UniqueFd client = Platform::OpenSocket(AF_INET, SOCK_STREAM, 0);
  EXPECT_EQ(connect(client.Get(), native, size), 0);
  return {Platform::AcceptNonBlocking(listener.Get()), std::move(client)};
}

// Whoever only writes is not told, and the peer's host may go on answering probes for minutes.
TEST(SilenceWatch, APeerThatHasHungUpAndTakesNoDataOwesASignOfLife) {
  const auto [gateway, client] = ConnectedSockets();
  const std::string data(1 << 20, 'x');
  while (send(client.Get(), data.data(), data.size(), MSG_DONTWAIT) > 0) {
  }
  ASSERT_EQ(shutdown(gateway.Get(), SHUT_RDWR), 0);
  std::chrono::milliseconds silence(0);
  for (int look = 0; look < 16; ++look) {
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    const std::chrono::milliseconds now = Platform::UnansweredFor(client.Get());
    EXPECT_GT(now, silence);
    silence = now;
  }
}

TEST(SilenceWatch, APeerIsDeadWhenItOwesAnAnswerForLongAndNotOnlyAfterALongPause) {
  using std::chrono::seconds;
  const struct {
    const char* what;
    std::vector<int> silences;  // At one look after the other.
    bool is_dead;
  } kCases[] = {
      {"data is lost", {0, 1, 3, 4, 6, 8, 10, 14, 20, 25, 29, 31}, true},
      {"late probes of a full peer are answered after seconds",
       {0, 0, 35, 36, 38, 0, 0, 70, 71, 0},
       false},
      {"they are not answered", {0, 0, 35, 36, 38, 39, 41, 42, 44, 45, 47}, true},
  };
  for (const auto& each : kCases) {
    silence_watch watch;
    bool is_dead = false;
    for (const int silence : each.silences)
      is_dead = is_dead || watch.is_dead(seconds(silence), seconds(30));
    EXPECT_EQ(is_dead, each.is_dead) << each.what;
  }
}

}  // namespace
