#include "trelvik/logging/gates/packets.h"

#include <utility>

#include "trelvik/core/text/string.h"
#include "trelvik/file/little_endian.h"
#include "trelvik/logging/vocabulary/config_stream.h"

namespace Logging {
namespace {

constexpr size_t kSizeAt = 4;

// An event packet.
constexpr std::string_view kEventMagic = "NpSg";
constexpr size_t kSerialAt = 8;
constexpr size_t kLevelAt = 12;
constexpr size_t kModuleAt = 16;
constexpr size_t kCodeAt = 20;
constexpr size_t kThreadAt = 24;
constexpr size_t kTextEndAt = 32;
constexpr size_t kChannelOffsetAt = 36;
constexpr size_t kTimestampAt = 40;
constexpr size_t kTextAt = 68;
constexpr size_t kMinEventSize = kTextAt + 2;
constexpr size_t kMaxEventSize = 16384;

// A request for the channel list.
constexpr std::string_view kRequestMagic = "GpSg";
constexpr size_t kRequestSize = 8;

// A packet of a channel list.
constexpr std::string_view kLastListMagic = "LpSg";
constexpr std::string_view kContinuedListMagic = "CpSg";
constexpr size_t kCountAt = 8;
constexpr size_t kEntriesAt = 12;
constexpr size_t kFullListSize = 15360;
constexpr uint32_t kDefaultChannelFlag = 1;

// The size field of a packet that has this magic and arrived whole.
std::optional<size_t> CheckedSize(std::string_view bytes, std::string_view magic, size_t minimum) {
  if (bytes.size() < minimum || !bytes.starts_with(magic)) return std::nullopt;
  const size_t size = LoadLittleEndian<uint32_t>(bytes, kSizeAt);
  if (size < minimum || size > bytes.size()) return std::nullopt;
  return size;
}

std::optional<OwnerChannel> ReadEntry(Deserializer& stream) {
  try {
    std::string name;
    uint32_t flags = 0;
    stream >> name >> flags;
    std::unique_ptr<ChannelConfig> config = RestoreFromStream(stream);
    if (!config) return std::nullopt;
    return OwnerChannel{std::move(name), (flags & kDefaultChannelFlag) != 0, std::move(config)};
  } catch (const StreamFailure&) {
    return std::nullopt;
  }
}

}  // namespace

std::optional<NetPacket> NetPacket::Parse(std::string_view bytes, size_t& size) {
  const std::optional<size_t> checked_size = CheckedSize(bytes, kEventMagic, kMinEventSize);
  if (!checked_size) return std::nullopt;
  const std::string_view packet = bytes.substr(0, *checked_size);
  const size_t text_end = LoadLittleEndian<uint32_t>(packet, kTextEndAt);
  const size_t channel_offset = LoadLittleEndian<uint32_t>(packet, kChannelOffsetAt);
  if (text_end < kTextAt || channel_offset <= text_end) return std::nullopt;
  if (packet.find('\0', channel_offset) == std::string_view::npos) return std::nullopt;

  size = packet.size();
  return NetPacket{
      .Serial = LoadLittleEndian<uint32_t>(packet, kSerialAt),
      .Level = LoadLittleEndian<int32_t>(packet, kLevelAt),
      .Module = LoadLittleEndian<uint16_t>(packet, kModuleAt),
      .Code = LoadLittleEndian<uint16_t>(packet, kCodeAt),
      .Thread = LoadLittleEndian<uint64_t>(packet, kThreadAt),
      .Timestamp = Common::UpToZero(packet.substr(kTimestampAt, kTextAt - kTimestampAt)),
      .Text = packet.substr(kTextAt, text_end - kTextAt),
      .Channel = &packet[channel_offset]};
}

std::string NetPacket::Encode() const {
  constexpr size_t kRoom = kMaxEventSize - kMinEventSize;
  const std::string_view channel = std::string_view(Channel).substr(0, kRoom);
  const std::string_view text = Text.substr(0, kRoom - channel.size());

  std::string packet(kEventMagic);
  AppendLittleEndian<uint32_t>(packet, kMinEventSize + text.size() + channel.size());
  AppendLittleEndian<uint32_t>(packet, Serial);
  AppendLittleEndian<int32_t>(packet, Level);
  AppendLittleEndian<uint32_t>(packet, Module);
  AppendLittleEndian<uint32_t>(packet, Code);
  AppendLittleEndian<uint64_t>(packet, Thread);
  AppendLittleEndian<uint32_t>(packet, kTextAt + text.size());
  AppendLittleEndian<uint32_t>(packet, kTextAt + text.size() + 1);
  packet += Timestamp.substr(0, kTextAt - kTimestampAt - 1);
  packet.resize(kTextAt);
  packet.append(text).push_back('\0');
  packet.append(channel).push_back('\0');
  return packet;
}

std::optional<size_t> GetChannelsPacket::Parse(std::string_view bytes) {
  return CheckedSize(bytes, kRequestMagic, kRequestSize);
}

std::string GetChannelsPacket::Encode() {
  std::string packet(kRequestMagic);
  AppendLittleEndian<uint32_t>(packet, kRequestSize);
  return packet;
}

void ChannelListWriter::Add(const std::string& name, bool is_default, const ChannelConfig& config) {
  // Only now is it known that a full packet is not the last.
  if (kEntriesAt + entries_.size() >= kFullListSize) ClosePacket(kContinuedListMagic);
  Serializer entry;
  entry << name << (is_default ? kDefaultChannelFlag : 0);
  StoreToStream(entry, config);
  entries_ += entry.Bytes();
  ++count_;
}

std::vector<std::string> ChannelListWriter::Finish() {
  ClosePacket(kLastListMagic);
  return std::exchange(packets_, {});
}

void ChannelListWriter::ClosePacket(std::string_view magic) {
  std::string& packet = packets_.emplace_back(magic);
  AppendLittleEndian<uint32_t>(packet, kEntriesAt + entries_.size());
  AppendLittleEndian<uint32_t>(packet, std::exchange(count_, 0));
  packet += std::exchange(entries_, {});
}

bool ReadChannelList(std::string_view packet, std::vector<OwnerChannel>& channels) {
  const bool continued = packet.starts_with(kContinuedListMagic);
  if (packet.size() < kEntriesAt || !(continued || packet.starts_with(kLastListMagic))) {
    return false;
  }
  Deserializer stream(packet.substr(kEntriesAt));
  for (auto left = LoadLittleEndian<uint32_t>(packet, kCountAt); left > 0; --left) {
    std::optional<OwnerChannel> channel = ReadEntry(stream);
    if (!channel) break;
    channels.push_back(std::move(*channel));
  }
  return continued;
}

}  // namespace Logging
