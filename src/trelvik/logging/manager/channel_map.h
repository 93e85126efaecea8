#pragma once

#include <map>
#include <memory>
#include <memory_resource>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "trelvik/logging/backends/backend.h"
#include "trelvik/logging/manager/access_statistics.h"
#include "trelvik/logging/vocabulary/channel_name.h"

namespace Logging {

// The channels that need no configuration, by the type they start with; none for other names.
std::optional<ChannelType> PredefinedType(std::string_view name);

// The channels by name, and the routes between them. Every link and redirection names a channel of
// the map. The caller holds the MapLock.
class ChannelMap {
 public:
  using Channels = std::map<std::string, std::shared_ptr<Backend>, std::less<>>;

  const Channels& All() const { return channels_; }
  std::vector<std::string> Names() const;
  Backend* Find(std::string_view name) const;

  const std::string& DefaultChannel() const { return default_channel_; }
  void SetDefaultChannel(std::string_view name) { default_channel_ = name; }
  // The name itself, or that of the default channel.
  std::string_view Normalize(ChannelName name) const {
    return name.IsDefault() ? default_channel_ : name.Text();
  }

  // The existing channels that a name or a selector stands for.
  std::vector<std::string> QueryChannels(ChannelName name) const;

  // Adds a channel, or gives it another back end.
  void Put(const std::string& name, std::shared_ptr<Backend> backend);
  // Takes out a channel and the routes to it. If it was the default channel and will not come back
  // by itself, "debugger" takes over.
  void Erase(const std::string& name);

  // False when the routes from a channel reach some channel twice, in a circle or not.
  bool ValidateChannel(std::string_view name) const;

  // Hands the event to the channel and along its routes, to no channel twice. The read lock is
  // enough.
  void DeliverEvent(ChannelName name, LogEvent& event);

  // Needs no lock.
  AccessStatistics& Statistics() { return statistics_; }

 private:
  using Visited = std::pmr::vector<const Backend*>;

  bool Validate(std::string_view name, Visited& visited) const;
  void Deliver(std::string_view name, LogEvent& event, Visited& visited);

  Channels channels_;
  std::string default_channel_ = "debugger";
  AccessStatistics statistics_;
};

}  // namespace Logging
