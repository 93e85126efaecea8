#include "trelvik/logging/control/receiver.h"

#include "trelvik/core/text/control_characters.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/gates/packets.h"
#include "trelvik/logging/manager/logging_manager.h"

namespace Logging {
namespace {

void DeliverPacket(const NetPacket& packet, LogEvent::Origin origin) {
  const std::string channel = Common::ReplaceControlCharacters(packet.Channel);
  const std::string timestamp = Common::ReplaceControlCharacters(packet.Timestamp);
  const std::string text = Common::ReplaceControlCharacters(packet.Text, "\t\n");
  LogEvent event({channel.c_str(), packet.Level, packet.Module, packet.Code}, BufferSource{text});
  event.MarkReceived(origin, timestamp, packet.Thread);
  Logger().SendEvent(event);
}

}  // namespace

Receiver::Receiver(PortRange ports) {
  if (socket_.Bind(ports) == 0) {
    LogTrace("Unable to bind to a port in range %i-%i", ports.Min, ports.Max);
    return;
  }
  Logger().GetTraceRedirector().Create(Logger(), ports, socket_.GetPort());
}

Receiver::~Receiver() { Logger().GetTraceRedirector().Release(); }

void Receiver::ConsumeInput() {
  const std::optional<UDPSocket::Datagram> datagram = socket_.GetData();
  if (!datagram || !socket_.Trusts(datagram->Sender)) return;
  std::string_view bytes = datagram->Bytes;
  while (!bytes.empty() && !Logger().Deinitializing()) {
    bytes.remove_prefix(PacketReceived(datagram->Sender, bytes));
  }
}

size_t Receiver::PacketReceived(UdpAddress sender, std::string_view bytes) {
  if (const std::optional<size_t> size = GetChannelsPacket::Parse(bytes)) {
    SendChannelList(sender);
    return *size;
  }
  size_t size = 1;
  if (const std::optional<NetPacket> packet = NetPacket::Parse(bytes, size)) {
    using enum LogEvent::Origin;
    DeliverPacket(*packet, UDPSocket::IsOwn(sender) ? kThisProcess : kAnotherProcess);
  }
  return size;
}

void Receiver::SendChannelList(UdpAddress sender) {
  ChannelListWriter list;
  Logger().ForEachChannel([&](const std::string& name, bool is_default,
                              const ChannelConfig& config) { list.Add(name, is_default, config); });
  for (const std::string& packet : list.Finish()) socket_.SendTo(sender, packet);
}

}  // namespace Logging
