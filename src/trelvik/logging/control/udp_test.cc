// Gates and the receiver, each against a bare socket as its peer.

#include <netinet/in.h>
#include <sys/fsuid.h>
#include <unistd.h>

#include <ctime>
#include <future>
#include <random>
#include <thread>

#include "platform/sockets.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/gates/packets.h"
#include "trelvik/logging/host/waitable_objects.h"
#include "trelvik/logging/testing/fixtures.h"

namespace Logging::Testing {
namespace {

using namespace std::literals;

std::string EventPacket(std::string_view text, const char* channel) {
  return NetPacket{.Level = kWarning,
                   .Module = 1,
                   .Code = 2,
                   .Thread = 77,
                   .Timestamp = "2024-03-05 14:07:09:042 ",
                   .Text = text,
                   .Channel = channel}
      .Encode();
}

// This machine's address towards others, if it has one.
uint32_t OutsideAddress() {
  const Platform::UniqueFd socket = Platform::OpenSocket(AF_INET, SOCK_DGRAM, 0);
  const sockaddr_in anywhere{AF_INET, htons(9), {UdpAddress::Parse("192.0.2.1", 0).Host}};
  sockaddr_in own{};
  socklen_t size = sizeof own;
  connect(socket.Get(), reinterpret_cast<const sockaddr*>(&anywhere), sizeof anywhere);
  getsockname(socket.Get(), reinterpret_cast<sockaddr*>(&own), &size);
  return own.sin_addr.s_addr;
}

std::string RandomBytes(size_t count, std::mt19937& random) {
  std::string bytes(count, '\0');
  for (char& byte : bytes) byte = static_cast<char>(random());
  return bytes;
}

// It keeps its magic and its channel offset: it becomes no request, and reaches no channel.
std::string DamagedEvent(std::mt19937& random) {
  return EventPacket("text", "nowhere").replace(4 + random() % 31, 2, RandomBytes(2, random));
}

std::string ListOf(const std::string& name, int level) {
  NullConfig config;
  config.Level = level;
  ChannelListWriter list;
  list.Add(name, /*is_default=*/false, config);
  list.Add("their default", /*is_default=*/true, NullConfig());
  return list.Finish().front();
}

class UdpTest : public LoggingTest {
 protected:
  void SetUp() override { ASSERT_NE(peer_.Bind({}), 0); }

  static UdpAddress Receiver() { return Logger().GetTraceRedirector().GetReceiver().value(); }

  UDPSocket::Datagram Receive() {
    WaitableObjects waited;
    waited.Add(peer_.GetHandle());
    waited.Wait(DeadlineAfter(60s));
    return peer_.GetData().value();
  }

  // "channel:text" of the next event packet.
  std::string ReceiveEvent() {
    size_t size = 0;
    const NetPacket packet = NetPacket::Parse(Receive().Bytes, size).value();
    return packet.Channel + ":"s + std::string(packet.Text);
  }

  // The answer shows that the worker is through with all that was sent before.
  std::vector<OwnerChannel> AskForChannels() {
    peer_.SendTo(Receiver(), GetChannelsPacket::Encode());
    std::vector<OwnerChannel> channels;
    EXPECT_FALSE(ReadChannelList(Receive().Bytes, channels));
    return channels;
  }

  UDPSocket peer_;
};

TEST_F(UdpTest, BindingPassesOverTakenPortsAndNeverTakesTheLast) {
  const uint16_t taken = peer_.GetPort();
  UDPSocket socket;
  EXPECT_EQ(socket.Bind({taken, static_cast<uint16_t>(taken + 1)}), 0);
  EXPECT_EQ(socket.GetHandle(), -1);
  EXPECT_GT(socket.Bind({taken, 65535}), taken);
}

TEST_F(UdpTest, NobodyElseCanSendFromTheSamePort) {
  for (const std::string_view device : {"", "lo"}) {
    const Platform::UniqueFd other = Platform::OpenSocket(AF_INET, SOCK_DGRAM, 0);
    setsockopt(other.Get(), SOL_SOCKET, SO_BINDTODEVICE, device.data(), device.size());
    const sockaddr_in address{
        AF_INET, htons(peer_.GetPort()), {UdpAddress::Parse("127.0.0.2", 0).Host}};
    EXPECT_NE(bind(other.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
  }
}

TEST_F(UdpTest, AGateSendsWhatItsOwnReceiverWouldWrite) {
  ASSERT_EQ(TuneChannel("gate", GateConfig(peer_.GetPort(), nullptr, "> ", true)),
            LOGGING_RC_NOERROR);
  for (const char* name : {"net", "other", "debugger"}) {
    TuneChannel(name, NullConfig());
    Logger().RedirectChannel(name, "gate");
  }
  const UDPSocket::Datagram request = Receive();
  EXPECT_EQ(request.Bytes, "GpSg\x08\0\0\0"sv);
  UDPSocket stranger;
  stranger.Bind({});
  stranger.SendTo(request.Sender, ListOf("other", kDebug));
  peer_.SendTo(request.Sender, ListOf("net", kWarning));

  Log(LOG_TAG, kInformation, Channel("net"), "too low");
  Log(LOG_TAG, kWarning, Channel("other"), "not there");
  Log(LOG_TAG, kWarning, Channel("net#hive"), "sent");
  Say("debugger", "to the default");
  EXPECT_EQ(ReceiveEvent(), "net:> sent");
  EXPECT_EQ(ReceiveEvent(), ":> to the default");
  EXPECT_TRUE(Logging_CheckLevel("their default", kInformation));
  EXPECT_FALSE(Logging_CheckLevel("their default", kDebug));
}

TEST_F(UdpTest, AGateWithoutAListSendsEverything) {
  TuneChannel("gate", GateConfig(peer_.GetPort(), nullptr, nullptr, true));
  peer_.SendTo(Receive().Sender, "no list");
  Log(LOG_TAG, kDebug, Channel("gate"), "sent");
  EXPECT_EQ(ReceiveEvent(), "gate:sent");
}

TEST_F(UdpTest, AGateTellsOfAFailureWithoutHoldingItsLock) {
  TuneChannel("gate", GateConfig(9, "no address", nullptr, false));
  // Stands for a second gate, whose own failure another thread is about to report to the first.
  Recorder trace;
  trace.Become("logging-trace");
  std::future<void> other;
  trace.OnEvent = [&] {
    other = std::async(std::launch::async, [] {
      std::string serial;
      Logger().GetProperty("gate", "serial", serial);
    });
    EXPECT_EQ(other.wait_for(60s), std::future_status::ready);
  };
  Say("gate", "lost");
  trace.OnEvent = nullptr;
  EXPECT_THAT(trace.Take(),
              testing::Contains("GateBackend: unable to send packet to no address:9 error\n"));
}

TEST_F(UdpTest, AGateToTheOwnReceiverDoesNotLoop) {
  if (RanInOwnProcess()) return;
  const Initialize logging({.Listener = true});
  TuneChannel("gate", GateConfig(Receiver().Port, nullptr, nullptr, true));
  Say("gate", "once");
  AskForChannels();
  AskForChannels();
  EXPECT_EQ(Logger().GetUsageCount("gate"), 1U);
  EXPECT_EQ(Logger().GetAccessMap().at("gate"), 2U);
}

TEST_F(UdpTest, AGatePassesOnNoEventOfAnotherProcess) {
  if (RanInOwnProcess()) return;
  const Initialize logging({.Listener = true});
  TuneChannel("logging-trace", GateConfig(peer_.GetPort(), nullptr, nullptr, false));
  const Platform::UniqueFd another = Platform::OpenSocket(AF_INET, SOCK_DGRAM, 0);
  const std::string theirs = EventPacket("theirs", "logging-trace");
  const sockaddr_in to{AF_INET, htons(Receiver().Port), {Receiver().Host}};
  sendto(another.Get(), theirs.data(), theirs.size(), 0, reinterpret_cast<const sockaddr*>(&to),
         sizeof to);
  LogTraceAsync("ours");
  EXPECT_EQ(ReceiveEvent(), "logging-trace:ours");
}

TEST_F(UdpTest, TheReceiverOutlastsRubbishAndDeliversPacketsThatArriveTogether) {
  if (RanInOwnProcess()) return;
  const Initialize logging({.Listener = true});
  FileConfig file = BareFile("received.log");
  file.Flags = OF_TIMESTAMP | OF_TID | OF_SIGNATURE;
  TuneChannel("received", file);
  Logging_SetDefaultChannel("received");

  std::mt19937 random(1);
  for (int i = 0; i < 10000; ++i) {
    peer_.SendTo(Receiver(), i % 2 ? RandomBytes(random() % 500, random) : DamagedEvent(random));
    if (i % 20 == 0) AskForChannels();
  }
  std::string empty_event = EventPacket("", "");
  empty_event[4] = 0;
  for (const std::string& datagram : {""s, "GpSg\0\0\0\0"s, empty_event})
    peer_.SendTo(Receiver(), datagram);
  peer_.SendTo(Receiver(), "junk" + EventPacket("one", "received") + EventPacket("two", ""));

  const std::vector<OwnerChannel> channels = AskForChannels();
  ASSERT_EQ(channels.size(), 1U);
  EXPECT_TRUE(channels[0].Name == "received" && channels[0].IsDefault);
  EXPECT_EQ(Read("received.log"),
            "2024-03-05 14:07:09:042 77 W00010002: one\n"
            "2024-03-05 14:07:09:042 77 W00010002: two\n");
  const std::clock_t before = std::clock();
  std::this_thread::sleep_for(300ms);
  EXPECT_LT(std::clock() - before, CLOCKS_PER_SEC / 20);
}

TEST_F(UdpTest, NoDatagramEndsTheWorker) {
  if (RanInOwnProcess()) return;
  const Initialize logging({.Listener = true});
  int sent = 0;
  for (int fd = 0; fd < 100; ++fd) {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    if (getsockname(fd, reinterpret_cast<sockaddr*>(&address), &size) != 0) continue;
    if (address.sin_family != AF_INET || fd == peer_.GetHandle()) continue;
    sent += peer_.SendTo(UdpAddress::Loopback(ntohs(address.sin_port)), "exit\0"sv);
  }
  EXPECT_GE(sent, 2);
  for (int i = 0; i < 3; ++i) AskForChannels();
}

TEST_F(UdpTest, TheReceiverServesOurOwnUserOnlyAndPassesNoControlCharacters) {
  if (RanInOwnProcess()) return;
  const Initialize logging({.Listener = true});
  TuneChannel("received", BareFile("received.log"));
  const auto send_as = [&](uid_t user, const std::string& bytes, uint32_t address = INADDR_ANY) {
    const uid_t own = setfsuid(user);  // whose a new socket is
    const Platform::UniqueFd sender = Platform::OpenSocket(AF_INET, SOCK_DGRAM, 0);
    setfsuid(own);
    const sockaddr_in from{AF_INET, 0, {address}};
    EXPECT_EQ(bind(sender.Get(), reinterpret_cast<const sockaddr*>(&from), sizeof from), 0);
    const sockaddr_in to{AF_INET, htons(Receiver().Port), {Receiver().Host}};
    sendto(sender.Get(), bytes.data(), bytes.size(), 0, reinterpret_cast<const sockaddr*>(&to),
           sizeof to);
    AskForChannels();
    char answer = 0;
    return recv(sender.Get(), &answer, 1, MSG_DONTWAIT) > 0;
  };
  const std::string packets =
      EventPacket("a\033c\r\x7F\xC2\x9B\t\né", "received") + "GpSg\x08\0\0\0"s;
  EXPECT_TRUE(send_as(geteuid(), packets));
  EXPECT_EQ(Read("received.log"), "a?c???\t\né\n");

  EXPECT_FALSE(send_as(geteuid(), packets, htonl(INADDR_LOOPBACK))) << "a port that is shared";
  const uint32_t outside = OutsideAddress();
  EXPECT_FALSE(outside != 0 && send_as(geteuid(), packets, outside));

  if (geteuid() != 0) GTEST_SKIP() << "needs a second user";
  EXPECT_FALSE(send_as(65534, packets));
  EXPECT_EQ(Read("received.log"), "a?c???\t\né\n");
}

}  // namespace
}  // namespace Logging::Testing
