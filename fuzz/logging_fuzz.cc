// What other processes can send to logging: UDP packets, and the selectors in their channel names.

#include <cstdint>
#include <string_view>

#include "trelvik/logging/events/log_event.h"
#include "trelvik/logging/gates/packets.h"
#include "trelvik/logging/manager/selector.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace Logging;
  const std::string_view bytes(reinterpret_cast<const char*>(data), size);

  size_t used = 0;
  if (const std::optional<NetPacket> packet = NetPacket::Parse(bytes, used)) {
    LogEvent event({packet->Channel, packet->Level}, BufferSource{packet->Text});
    event.MarkReceived(LogEvent::Origin::kAnotherProcess, packet->Timestamp, packet->Thread);
    std::string line;
    event.GetOutputBuffer(kStandardFlags, {"{target} ", /*Resolved=*/false}, line);
  }
  GetChannelsPacket::Parse(bytes);
  std::vector<OwnerChannel> channels;
  ReadChannelList(bytes, channels);
  SelectNames(bytes, {"panic", "event_log_io", "aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa"});
  return 0;
}
