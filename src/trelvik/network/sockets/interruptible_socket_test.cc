#include "trelvik/network/sockets/interruptible_socket.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <chrono>
#include <future>
#include <thread>

namespace {

using namespace std::chrono_literals;
using Fill = Network::StreamSocket::Fill;

// More than the kernel buffers, so that sending it has to wait.
constexpr size_t kLarge = 4 << 20;

class InterruptibleSocket : public testing::Test {
 protected:
  InterruptibleSocket() {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    near_ = CreateInterruptibleSocket(Network::SocketDescriptor(ends[0]));
    far_ = CreateInterruptibleSocket(Network::SocketDescriptor(ends[1]));
  }

  std::string Receive(size_t size, Fill fill = Fill::Whole) {
    std::string bytes(size, '\0');
    bytes.resize(near_->Receive(bytes, {}, fill));
    return bytes;
  }

  std::unique_ptr<Network::StreamSocket> near_;
  std::unique_ptr<Network::StreamSocket> far_;
};

TEST_F(InterruptibleSocket, LargeTransfersResumeInsideTheirBuffers) {
  std::string data(3 * kLarge, '\0');
  for (size_t i = 0; i < data.size(); ++i) data[i] = static_cast<char>(i % 251);
  const std::string_view view = data;
  auto sent = std::async(std::launch::async, [&] {
    return far_->Send(view.substr(0, kLarge), view.substr(kLarge, 1), view.substr(kLarge + 1));
  });
  std::string first(kLarge + 7, '\0');
  std::string second(data.size() - first.size(), '\0');
  EXPECT_EQ(near_->Receive(first, second), data.size());
  EXPECT_TRUE(sent.get());
  EXPECT_TRUE(first + second == data);
}

TEST_F(InterruptibleSocket, ReceiveIsShortWhenAskedToBeOrAtTheEnd) {
  far_->Send("abc");
  EXPECT_EQ(Receive(10, Fill::Partial), "abc");
  far_->Send("de");
  far_->Shutdown();
  EXPECT_EQ(Receive(10), "de");
  far_.reset();
  EXPECT_FALSE(near_->Send("nobody listens"));
}

TEST_F(InterruptibleSocket, AnotherThreadCancelsAWaitAndWhatHadArrivedIsLost) {
  far_->Send("part");
  auto received = std::async(std::launch::async, [&] { return Receive(10); });
  EXPECT_EQ(received.wait_for(50ms), std::future_status::timeout);
  EXPECT_TRUE(near_->Cancel());
  EXPECT_EQ(received.get(), "");
}

TEST_F(InterruptibleSocket, ACancelFailsOneWaitInEachDirection) {
  near_->Cancel();
  far_->Send("a");
  EXPECT_EQ(Receive(1), "a") << "what need not wait passes the cancel by";
  EXPECT_EQ(Receive(1), "");

  auto received = std::async(std::launch::async, [&] { return Receive(1); });
  EXPECT_EQ(received.wait_for(50ms), std::future_status::timeout);
  far_->Send("b");
  EXPECT_EQ(received.get(), "b");

  EXPECT_FALSE(near_->Send(std::string(kLarge, 'x')));
}

TEST_F(InterruptibleSocket, SerializeHandsTheConnectionOver) {
  std::vector<uint8_t> bytes = {9, 9};
  Network::SocketDescriptor descriptor;
  far_->Serialize(bytes, descriptor);
  EXPECT_EQ(bytes, std::vector<uint8_t>{2});
  EXPECT_FALSE(far_->Send("x"));
  far_ = CreateInterruptibleSocket(std::move(descriptor));
  far_->Send("y");
  EXPECT_EQ(Receive(1), "y");
}

TEST(InterruptibleSocketDeathTest, ExitWaitsForTheLastSocket) {
  const auto exit_beside_a_socket = [] {
    std::thread([stream = CreateInterruptibleSocket({})] {
      std::this_thread::sleep_for(100ms);
      std::fputs("the socket ends first", stderr);
    }).detach();
    std::exit(0);
  };
  EXPECT_EXIT(exit_beside_a_socket(), testing::ExitedWithCode(0), "the socket ends first");
}

}  // namespace
