#include "trelvik/logging/gates/gate_backend.h"

#include <algorithm>
#include <utility>

#include "trelvik/logging/host/waitable_objects.h"
#include "trelvik/logging/vocabulary/channel_name.h"

namespace Logging {
namespace {

constexpr std::chrono::milliseconds kListPacketTimeout{5000};
// Room for many thousands of channels, yet an end to a list that never says it is over.
constexpr int kMaxListPackets = 64;

}  // namespace

LoggingResult GateBackend::ApplyConfig(const char*) {
  socket_.Close();
  awaiting_ = false;
  owners_.clear();
  if (Config.Server.empty() || Config.Port == 0) return LOGGING_RC_INVALID_PARAM;
  // The receiver lays the line out.
  Config.Flags = OF_NOLF | (Config.Flags & OF_DUMPERROR);
  if (!Config.Enabled) return LOGGING_RC_NOERROR;

  if (socket_.Bind(ports_) == 0) return LOGGING_RC_INTERNAL;
  receiver_ = UdpAddress::Parse(Config.Server, static_cast<uint16_t>(Config.Port));
  awaiting_ = Config.Filter;
  if (awaiting_) socket_.SendTo(receiver_, GetChannelsPacket::Encode());
  return LOGGING_RC_NOERROR;
}

bool GateBackend::SkipEvent(const LogEvent& event) const {
  // Sent on, it would circle for ever between two processes with gates to each other, and likewise
  // between this one's gate and its own receiver.
  const std::optional<LogEvent::Origin> origin = event.ReceivedFrom();
  if (origin == LogEvent::Origin::kAnotherProcess) return true;
  if (origin && receiver_ == host_.GetOwnReceiver()) return true;
  return Config.Filter ? !Config.Enabled : Backend::SkipEvent(event);
}

void GateBackend::HandleEvent(LogEvent& event) {
  const CommonData& common = event.GetCommonData();
  const char* channel = ChannelAtReceiver(event);
  if (Config.Filter && !event.IsAsync() && !ApplyFilter(channel, common.Level)) return;

  const NetPacket packet{.Serial = ++serial_,
                         .Level = common.Level,
                         .Module = common.Module,
                         .Code = common.Code,
                         .Thread = Common::GetCurrentThreadId(),
                         .Timestamp = event.GetTimestamp(GetFlags()),
                         .Text = event.GetOutputBuffer(GetFlags(), GetPrefix()),
                         .Channel = channel};
  if (socket_.SendTo(receiver_, packet.Encode()) || event.IsAsync()) return;
  TraceAfterEvent(kDebug, "GateBackend: unable to send packet to " + Config.Server + ':' +
                              std::to_string(Config.Port) + " error\n");
}

const char* GateBackend::ChannelAtReceiver(const LogEvent& event) const {
  const ChannelName channel = event.GetChannelID();
  // Asynchronous events come from threads that must keep away from the channel map.
  if (!event.IsAsync() && channel.Text() == host_.GetDefaultChannel()) return "";
  return channel.c_str();
}

bool GateBackend::ApplyFilter(std::string_view channel, int level) {
  ReceiveChannels();
  if (owners_.empty()) return true;
  const auto owner = channel.empty() ? std::ranges::find_if(owners_, &OwnerChannel::IsDefault)
                                     : std::ranges::find(owners_, channel, &OwnerChannel::Name);
  return owner != owners_.end() && owner->Config->Accepts(level);
}

const ChannelConfig* GateBackend::FindConfig(std::string_view channel) {
  ReceiveChannels();
  const auto owner = std::ranges::find(owners_, channel, &OwnerChannel::Name);
  return owner == owners_.end() ? nullptr : owner->Config.get();
}

void GateBackend::ReceiveChannels() {
  if (!std::exchange(awaiting_, false)) return;
  for (int packets = 0; packets < kMaxListPackets; ++packets) {
    const std::optional<std::string_view> packet = ReceiveConfigPacket();
    if (!packet || !ReadChannelList(*packet, owners_)) return;
  }
}

std::optional<std::string_view> GateBackend::ReceiveConfigPacket() {
  const Deadline deadline = DeadlineAfter(kListPacketTimeout);
  WaitableObjects waited;
  waited.Add(socket_.GetHandle());
  while (waited.Wait(deadline)) {
    // Anyone on this machine can send to the gate, and a false list would silence it.
    const std::optional<UDPSocket::Datagram> datagram = socket_.GetData();
    if (datagram && datagram->Sender == receiver_) return datagram->Bytes;
  }
  return std::nullopt;
}

std::vector<Property> GateBackend::BuildPropertyArray() {
  return {Property::ReadOnly("server", Config.Server), Property::ReadOnly("port", Config.Port),
          Property::ReadOnly("serial", serial_),       Property::ReadOnly("minPort", ports_.Min),
          Property::ReadOnly("maxPort", ports_.Max),   Property::ReadOnly("filter", Config.Filter)};
}

}  // namespace Logging
