// The UDP packets between gates and receivers (docs/logging-udp.md).
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "trelvik/logging/vocabulary/channel_config.h"

namespace Logging {

// One event. Its texts are borrowed.
struct NetPacket {
  // The sound event packet at the start of `bytes`, and its size.
  static std::optional<NetPacket> Parse(std::string_view bytes, size_t& size);
  // The text is cut so that the packet has 16384 bytes at most.
  std::string Encode() const;

  uint32_t Serial = 0;
  int Level = 0;
  uint16_t Module = 0;
  uint16_t Code = 0;
  uint64_t Thread = 0;
  std::string_view Timestamp;
  std::string_view Text;
  const char* Channel = "";  // Empty: the receiver's default channel.
};

// Asks a receiver for its channel list.
struct GetChannelsPacket {
  // The size of the sound request at the start of `bytes`.
  static std::optional<size_t> Parse(std::string_view bytes);
  static std::string Encode();
};

// One channel of a receiver.
struct OwnerChannel {
  std::string Name;
  bool IsDefault;
  std::unique_ptr<ChannelConfig> Config;
};

// Packs a channel list into as many packets as it needs.
class ChannelListWriter {
 public:
  void Add(const std::string& name, bool is_default, const ChannelConfig& config);
  std::vector<std::string> Finish();

 private:
  void ClosePacket(std::string_view magic);

  std::vector<std::string> packets_;
  std::string entries_;
  uint32_t count_ = 0;
};

// Appends the entries of one packet of a channel list, up to the first damaged one. True when more
// packets follow.
bool ReadChannelList(std::string_view packet, std::vector<OwnerChannel>& channels);

}  // namespace Logging
