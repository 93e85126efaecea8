#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "trelvik/logging/manager/backend_factory.h"
#include "trelvik/logging/manager/channel_map.h"
#include "trelvik/logging/manager/map_lock.h"
#include "trelvik/logging/manager/panic_logic.h"

namespace Logging {

// The operations on channels, for any thread at any time but from within a delivery. They tell the
// self-trace what they did or why they refused. A parameter called `channels` may be a selector;
// a selector elsewhere, and the reserved name, are LOGGING_RC_INVALID_PARAM or an empty answer.
class ChannelManager : public GateHost {
 public:
  // Creates the channel or reconfigures it. A new type means a new back end, without the links and
  // the redirection of the old. "panic" must stay a debugger, console or file channel.
  LoggingResult TuneChannel(ChannelName channel, const ChannelConfig& config);
  LoggingResult RemoveChannel(ChannelName channels);
  LoggingResult SetLevel(ChannelName channels, int level);
  LoggingResult SetDefaultChannel(ChannelName channel);
  std::string GetDefaultChannel() override;
  std::vector<std::string> GetChannels();

  // ChannelExists, CheckLevel and GetChannel also know the channels of the receivers that gates
  // send to. ChannelExists takes a selector with `local_only`, and the default channel's empty name
  // only then.
  bool ChannelExists(ChannelName channel, bool local_only);
  bool CheckLevel(ChannelName channel, int level);
  LoggingResult GetChannel(ChannelName channel, std::unique_ptr<ChannelConfig>& copy);

  // The events of `to` also reach the `channels`.
  LoggingResult LinkChannel(ChannelName channels, ChannelName to);
  LoggingResult UnlinkChannel(ChannelName channels, ChannelName to);
  std::vector<std::string> GetLinks(ChannelName channel);
  // The events of the `channels` go to `to` instead; with the reserved name, no longer.
  LoggingResult RedirectChannel(ChannelName channels, ChannelName to);
  std::string GetRedirect(ChannelName channel);

  LoggingResult GetProperty(ChannelName channel, std::string_view property, std::string& value);
  LoggingResult GetDWordProperty(ChannelName channel, std::string_view property, uint32_t& value);
  LoggingResult SetProperty(ChannelName channels, const char* property, const char* value);
  std::vector<std::string> GetPropertyName(ChannelName channel, bool custom);

  // How many events a channel's back end has handled; none when there is no such channel.
  std::optional<uint64_t> GetUsageCount(ChannelName channel);
  AccessMap GetAccessMap();

  void FlushBuffers();

  // Shows every channel, in the order of their names, under the read lock.
  using ChannelVisitor =
      std::function<void(const std::string& name, bool is_default, const ChannelConfig& config)>;
  void ForEachChannel(const ChannelVisitor& visit);

 protected:
  void Deliver(LogEvent& event);
  void RemoveAllChannels();
  // In a forked child: makes the parent's channels anew. With the write lock.
  void InheritChannels(const ChannelManager& parent);

  MapLock lock_;
  BackendSettings settings_;  // Under the lock.
  PanicLogic panic_logic_;

 private:
  // With the write lock.
  LoggingResult CreateChannel(const std::string& name, const ChannelConfig& config);
  LoggingResult Reconfigure(const std::string& name, const ChannelConfig& config);
  LoggingResult Replace(const std::string& name, const ChannelConfig& config);
  void AutoCreate(ChannelName channel);
  std::vector<std::string> CreateAndQuery(ChannelName channels);
  LoggingResult Link(const std::string& from, const std::string& to);
  LoggingResult Redirect(const std::string& from, const std::string& to);

  // With either lock.
  void AutoCreate(ChannelName channel, MapLock::Reading& reading);
  std::string Mention(ChannelName channel);
  Backend* Find(ChannelName channel) { return map_.Find(Mention(channel)); }
  bool WithConfig(ChannelName channel, const std::function<void(const ChannelConfig&)>& use);

  ChannelMap map_;
};

}  // namespace Logging
