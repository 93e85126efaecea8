#include "trelvik/logging/gates/packets.h"

#include <gmock/gmock.h>

namespace Logging {
namespace {

using namespace std::string_literals;

const std::string kEvent =
    "NpSg\x4B\0\0\0"        // 70 + 2 + 3 bytes
    "\1\0\0\0\3\0\0\0"      // serial, level
    "\4\0\0\0\5\0\0\0"      // module, code
    "\6\0\0\0\0\0\0\7"      // thread
    "\x46\0\0\0\x47\0\0\0"  // text end, channel offset
    "2024-03-05 14:07:09:042 \0\0\0\0"
    "hi\0net\0"s;

TEST(Packets, AnEventHasItsLayout) {
  size_t size = 0;
  const std::string two = kEvent + kEvent;
  const std::optional<NetPacket> packet = NetPacket::Parse(two, size);
  ASSERT_TRUE(packet);
  EXPECT_EQ(size, kEvent.size());
  EXPECT_THAT(*packet, testing::FieldsAre(1, 3, 4, 5, 0x0700000000000006,
                                          "2024-03-05 14:07:09:042 ", "hi", testing::StrEq("net")));
  EXPECT_EQ(packet->Encode(), kEvent);

  const std::string long_text(20000, 'x');
  const std::string cut = NetPacket{.Text = long_text, .Channel = "net"}.Encode();
  EXPECT_EQ(cut.size(), 16384U);
  EXPECT_STREQ(NetPacket::Parse(cut, size).value().Channel, "net");
}

TEST(Packets, LengthsAreNotTrusted) {
  const std::pair<size_t, char> damages[] = {
      {4, 0},   {4, 69},  {4, 74},  {4, 76},   // the size
      {32, 67}, {32, 71}, {35, -1},            // the text end
      {36, 70}, {36, 75}, {39, -1}, {74, 'x'}  // the channel
  };
  for (const auto& [offset, byte] : damages) {
    std::string damaged = kEvent;
    damaged[offset] = byte;
    size_t size = 0;
    EXPECT_FALSE(NetPacket::Parse(damaged, size)) << offset << '=' << int{byte};
  }
  EXPECT_EQ(GetChannelsPacket::Parse("GpSg\x08\0\0\0"s), 8U);
  for (const std::string& request :
       {"GpSg"s, "GpSg\0\0\0\0"s, "GpSg\7\0\0\0"s, "GpSg\x09\0\0\0"s}) {
    EXPECT_EQ(GetChannelsPacket::Parse(request), std::nullopt);
  }
}

TEST(Packets, ALongChannelListTakesSeveralPacketsAndDamageEndsOne) {
  ChannelListWriter writer;
  for (int i = 0; i < 4; ++i) writer.Add(std::string(7700, 'a' + i), i == 2, ConsoleConfig());
  const std::vector<std::string> packets = writer.Finish();
  ASSERT_THAT(packets,
              testing::ElementsAre(testing::StartsWith("CpSg"), testing::StartsWith("LpSg")));

  std::vector<OwnerChannel> channels;
  EXPECT_TRUE(ReadChannelList(packets[0], channels));
  EXPECT_FALSE(ReadChannelList(packets[1].substr(0, packets[1].size() - 1), channels));
  ASSERT_EQ(channels.size(), 3U);
  EXPECT_TRUE(channels[2].IsDefault && !channels[1].IsDefault);
  EXPECT_EQ(channels[2].Config->GetType(), ChannelType::kConsole);
}

}  // namespace
}  // namespace Logging
