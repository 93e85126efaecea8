#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "trelvik/logging/backends/backend.h"
#include "trelvik/logging/gates/packets.h"
#include "trelvik/logging/host/udp_socket.h"

namespace Logging {

// What a gate asks of its own process.
class GateHost {
 public:
  virtual std::string GetDefaultChannel() = 0;
  // None while the process has no receiver.
  virtual std::optional<UdpAddress> GetOwnReceiver() = 0;

 protected:
  virtual ~GateHost() = default;
};

// Sends each event as a UDP packet to a receiver, which delivers it to its channel of the same
// name. A filtering gate asks for the receiver's channels when it is configured, and sends only
// what they would write. Its first event waits for that list; without one, all is sent. Events that
// came from another process are not passed on.
class GateBackend final : public BaseBackend<GateConfig, BF_SERIALIZE> {
 public:
  // The gate's own socket takes a port of this range.
  GateBackend(GateHost& host, PortRange ports) : host_(host), ports_(ports) {}

  bool SkipEvent(const LogEvent& event) const override;

  // The configuration of a channel of the receiver, or null. The caller holds a Visit for as long
  // as it uses the result.
  const ChannelConfig* FindConfig(std::string_view channel);

 private:
  void HandleEvent(LogEvent& event) override;
  LoggingResult ApplyConfig(const char* channel) override;
  std::vector<Property> BuildPropertyArray() override;

  const char* ChannelAtReceiver(const LogEvent& event) const;
  // Here the empty name is the receiver's default channel.
  bool ApplyFilter(std::string_view channel, int level);
  void ReceiveChannels();
  std::optional<std::string_view> ReceiveConfigPacket();

  GateHost& host_;
  const PortRange ports_;
  UDPSocket socket_;
  UdpAddress receiver_;
  uint32_t serial_ = 0;
  bool awaiting_ = false;
  std::vector<OwnerChannel> owners_;
};

}  // namespace Logging
