#include "trelvik/logging/manager/channel_manager.h"

#include <utility>

#include "trelvik/core/debug/assertion.h"
#include "trelvik/core/text/string.h"
#include "trelvik/logging/backends/simple_backends.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/gates/gate_backend.h"
#include "trelvik/logging/vocabulary/words.h"

namespace Logging {
namespace {

using Reading = MapLock::Reading;
using Writing = MapLock::Writing;

// True, after telling the self-trace, unless the operation's names are `valid`.
bool Refuse(const char* operation, bool valid) {
  if (!valid) LogTrace("%s: invalid param", operation);
  return !valid;
}

LoggingResult Missing(const char* complaint, const std::string& channel) {
  LogTrace("%s %s", complaint, channel.c_str());
  return LOGGING_RC_CHANNEL_DOES_NOT_EXIST;
}

// Panic messages come from any thread, amid any work: the simplest back ends only.
bool SuitsPanicChannel(ChannelType type) {
  return type == ChannelType::kDebugger || type == ChannelType::kConsole ||
         type == ChannelType::kFile;
}

std::string TracedName(ChannelType type) {
  return std::string(type == ChannelType::kSharedFile ? "shared file" : GetTypeString(type));
}

}  // namespace

// Creating and removing

LoggingResult ChannelManager::TuneChannel(ChannelName channel, const ChannelConfig& config) {
  if (Refuse("TuneChannel", channel.IsSingle())) return LOGGING_RC_INVALID_PARAM;
  const Writing writing(lock_);
  const std::string name = Mention(channel);
  if (name.find_first_of(" \t#") != std::string::npos) {
    LogTrace("TuneChannel: invalid channel name - %s", name.c_str());
    return LOGGING_RC_INVALID_PARAM;
  }
  if (name == kPanicChannel && !SuitsPanicChannel(config.GetType())) {
    LogTrace("TuneChannel: not allowed type(%i) for panic channel",
             static_cast<int>(config.GetType()));
    return LOGGING_RC_INVALID_PARAM;
  }
  const Backend* existing = map_.Find(name);
  if (!existing) return CreateChannel(name, config);
  if (existing->GetConfig().GetType() == config.GetType()) return Reconfigure(name, config);
  return Replace(name, config);
}

LoggingResult ChannelManager::CreateChannel(const std::string& name, const ChannelConfig& config) {
  const std::shared_ptr<Backend> backend = CreateBackend(config.GetType(), settings_, *this);
  if (!backend) {
    SAFE_ASSERT(!"Unsupported backend type");
    return LOGGING_RC_UNSUPPORTED_BACKEND_TYPE;
  }
  LogTrace("CreateChannel: %s (%s)", name.c_str(), TracedName(config.GetType()).c_str());
  if (const LoggingResult failure = backend->SetConfig(name.c_str(), config)) {
    LogTrace("CreateChannel: SetConfig for channel %s. status=%Xh", name.c_str(), failure);
    return failure;
  }
  map_.Put(name, backend);
  if (name == kPanicChannel) panic_logic_.Set(backend);
  return LOGGING_RC_NOERROR;
}

LoggingResult ChannelManager::Reconfigure(const std::string& name, const ChannelConfig& config) {
  const std::shared_ptr<Backend>& backend = map_.All().at(name);
  if (const LoggingResult failure = backend->SetConfig(name.c_str(), config)) {
    LogTrace("TuneChannel: SetConfig for channel %s. status=%Xh", name.c_str(), failure);
    return failure;
  }
  if (name == kPanicChannel) panic_logic_.Set(backend);
  return LOGGING_RC_NOERROR;
}

LoggingResult ChannelManager::Replace(const std::string& name, const ChannelConfig& config) {
  map_.Find(name)->StopChannel();
  // The old back end must give up its file first; meanwhile the routes to it need an end.
  map_.Put(name, std::make_shared<NullBackend>());
  const LoggingResult failure = CreateChannel(name, config);
  if (failure) map_.Erase(name);
  return failure;
}

void ChannelManager::AutoCreate(ChannelName channel) {
  const std::string name(map_.Normalize(channel));
  const std::optional<ChannelType> type = PredefinedType(name);
  if (!type || map_.Find(name)) return;
  const LoggingResult code = CreateChannel(name, *ChannelConfig::CreateDefault(*type));
  SAFE_ASSERT(code == LOGGING_RC_NOERROR);
}

void ChannelManager::AutoCreate(ChannelName channel, Reading& reading) {
  const std::string_view name = map_.Normalize(channel);
  if (PredefinedType(name) && !map_.Find(name)) reading.Interrupt([&] { AutoCreate(channel); });
}

LoggingResult ChannelManager::RemoveChannel(ChannelName channels) {
  if (Refuse("RemoveChannel", !channels.IsReserved())) return LOGGING_RC_INVALID_PARAM;
  const Writing writing(lock_);
  const std::string asked = Mention(channels);
  const std::vector<std::string> names = map_.QueryChannels(channels);
  if (names.empty()) return Missing("RemoveChannel: channel does not exist", asked);
  for (const std::string& name : names) {
    map_.Find(name)->StopChannel();
    map_.Erase(name);
    LogTrace("RemoveChannel: %s", name.c_str());
  }
  return LOGGING_RC_NOERROR;
}

void ChannelManager::RemoveAllChannels() {
  const Writing writing(lock_);
  for (const std::string& name : map_.Names()) {
    map_.Find(name)->StopChannel();
    map_.Erase(name);
  }
}

void ChannelManager::InheritChannels(const ChannelManager& parent) {
  settings_ = parent.settings_;
  panic_logic_.Inherit(parent.panic_logic_);
  map_.SetDefaultChannel(parent.map_.DefaultChannel());
  for (const auto& [name, theirs] : parent.map_.All()) {
    const ChannelConfig& config = theirs->GetConfig();
    const std::shared_ptr<Backend> ours = CreateBackend(config.GetType(), settings_, *this);
    ours->Inherit(*theirs);
    map_.Put(name, ours);
    ours->SetConfig(name.c_str(), config);
    if (name == kPanicChannel) panic_logic_.Set(ours);
  }
}

// Names

// The normalised name, which now counts as used.
std::string ChannelManager::Mention(ChannelName channel) {
  const std::string_view name = map_.Normalize(channel);
  if (channel.IsSingle()) map_.Statistics().Mention(name);
  return std::string(name);
}

std::vector<std::string> ChannelManager::CreateAndQuery(ChannelName channels) {
  Mention(channels);
  AutoCreate(channels);
  return map_.QueryChannels(channels);
}

LoggingResult ChannelManager::SetDefaultChannel(ChannelName channel) {
  if (Refuse("SetDefaultChannel", channel.IsSingle() && !channel.IsDefault())) {
    return LOGGING_RC_INVALID_PARAM;
  }
  const Writing writing(lock_);
  AutoCreate(channel);
  if (!Find(channel)) return Missing("SetDefaultChannel: channel does not exist", channel.c_str());
  LogTrace("SetDefaultChannel: %s", channel.c_str());
  map_.SetDefaultChannel(channel.Text());
  return LOGGING_RC_NOERROR;
}

std::string ChannelManager::GetDefaultChannel() {
  const Reading reading(lock_);
  return map_.DefaultChannel();
}

std::vector<std::string> ChannelManager::GetChannels() {
  const Reading reading(lock_);
  return map_.Names();
}

bool ChannelManager::ChannelExists(ChannelName channel, bool local_only) {
  const bool valid =
      local_only ? !channel.IsReserved() : channel.IsSingle() && !channel.IsDefault();
  if (Refuse("ChannelExists", valid)) return false;
  const Reading reading(lock_);
  if (!local_only) return WithConfig(channel, [](const ChannelConfig&) {});
  Mention(channel);
  return !map_.QueryChannels(channel).empty();
}

// Configurations

bool ChannelManager::WithConfig(ChannelName channel,
                                const std::function<void(const ChannelConfig&)>& use) {
  const std::string name = Mention(channel);
  if (const Backend* local = map_.Find(name)) {
    use(local->GetConfig());
    return true;
  }
  for (const auto& [gate_name, backend] : map_.All()) {
    auto* gate = dynamic_cast<GateBackend*>(backend.get());
    if (!gate) continue;
    const Backend::Visit visit(*gate);
    if (const ChannelConfig* remote = gate->FindConfig(name)) {
      use(*remote);
      return true;
    }
  }
  return false;
}

LoggingResult ChannelManager::SetLevel(ChannelName channels, int level) {
  if (Refuse("SetLevel", !channels.IsReserved())) return LOGGING_RC_INVALID_PARAM;
  const Writing writing(lock_);
  const std::vector<std::string> names = CreateAndQuery(channels);
  if (names.empty()) return Missing("SetLevel: channel does not exist", Mention(channels));
  for (const std::string& name : names) {
    map_.Find(name)->SetLevel(level);
    LogTrace("SetLevel: %s level=%i", name.c_str(), level);
  }
  return LOGGING_RC_NOERROR;
}

bool ChannelManager::CheckLevel(ChannelName channel, int level) {
  if (Refuse("CheckLevel", channel.IsSingle())) return false;
  Reading reading(lock_);
  AutoCreate(channel, reading);
  bool accepted = false;
  WithConfig(channel, [&](const ChannelConfig& config) {
    accepted = level == 0 ? config.Enabled : config.Accepts(level);
  });
  return accepted;
}

LoggingResult ChannelManager::GetChannel(ChannelName channel,
                                         std::unique_ptr<ChannelConfig>& copy) {
  if (!channel.IsSingle()) return LOGGING_RC_INVALID_PARAM;
  Reading reading(lock_);
  AutoCreate(channel, reading);
  const bool found =
      WithConfig(channel, [&](const ChannelConfig& config) { copy = config.Clone(); });
  return found ? LOGGING_RC_NOERROR : LOGGING_RC_CHANNEL_DOES_NOT_EXIST;
}

void ChannelManager::ForEachChannel(const ChannelVisitor& visit) {
  const Reading reading(lock_);
  for (const auto& [name, backend] : map_.All()) {
    visit(name, name == map_.DefaultChannel(), backend->GetConfig());
  }
}

// Routes

LoggingResult ChannelManager::LinkChannel(ChannelName channels, ChannelName to) {
  if (Refuse("LinkChannel", !channels.IsReserved() && to.IsSingle())) {
    return LOGGING_RC_INVALID_PARAM;
  }
  const Writing writing(lock_);
  const std::vector<std::string> names = CreateAndQuery(channels);
  if (names.empty()) return Missing("LinkChannel: no such channel (from)", Mention(channels));
  if (CreateAndQuery(to).empty()) return Missing("LinkChannel: no such channel (to)", Mention(to));
  for (const std::string& name : names) {
    if (const LoggingResult failure = Link(name, Mention(to))) return failure;
  }
  return LOGGING_RC_NOERROR;
}

LoggingResult ChannelManager::Link(const std::string& from, const std::string& to) {
  Backend& source = *map_.Find(to);
  if (const LoggingResult failure = source.AddLink(from)) {
    LogTrace("LinkChannel: add link %s->%s error %Xh", from.c_str(), to.c_str(), failure);
    return failure;
  }
  if (!map_.ValidateChannel(to)) {
    source.RemoveLink(from);
    LogTrace("LinkChannel: invalid link %s->%s", from.c_str(), to.c_str());
    return LOGGING_RC_ENDLESS_LOOP;
  }
  LogTrace("LinkChannel: %s linked to %s", from.c_str(), to.c_str());
  return LOGGING_RC_NOERROR;
}

LoggingResult ChannelManager::UnlinkChannel(ChannelName channels, ChannelName to) {
  if (channels.IsReserved() || !to.IsSingle()) return LOGGING_RC_INVALID_PARAM;
  const Writing writing(lock_);
  Mention(channels);
  const std::string source_name = Mention(to);
  Backend* source = map_.Find(source_name);
  if (!source) {
    LogTrace("UnlinkChannel: channel does not exist");
    return LOGGING_RC_CHANNEL_DOES_NOT_EXIST;
  }
  const std::vector<std::string> names = map_.QueryChannels(channels);
  for (const std::string& name : names) {
    if (const LoggingResult failure = source->RemoveLink(name)) {
      LogTrace("UnlinkChannel: unlink %s from %s. Failed rc=%i", name.c_str(), source_name.c_str(),
               failure);
      return failure;
    }
    LogTrace("UnlinkChannel: unlink %s from %s", name.c_str(), source_name.c_str());
  }
  return names.empty() ? LOGGING_RC_CHANNEL_DOES_NOT_EXIST : LOGGING_RC_NOERROR;
}

std::vector<std::string> ChannelManager::GetLinks(ChannelName channel) {
  if (Refuse("GetLinks", channel.IsSingle())) return {};
  const Reading reading(lock_);
  const Backend* backend = Find(channel);
  return backend ? backend->GetLinks() : std::vector<std::string>();
}

LoggingResult ChannelManager::RedirectChannel(ChannelName channels, ChannelName to) {
  if (Refuse("RedirectChannel", !channels.IsReserved() && !to.IsSelector())) {
    return LOGGING_RC_INVALID_PARAM;
  }
  const Writing writing(lock_);
  const std::vector<std::string> names = CreateAndQuery(channels);
  if (names.empty()) return Missing("RedirectChannel: no such channel (from)", Mention(channels));
  if (to.IsReserved()) {
    for (const std::string& name : names) {
      map_.Find(name)->SetRedirection({});
      LogTrace("RedirectChannel: Remove redirection of channel %s", name.c_str());
    }
    return LOGGING_RC_NOERROR;
  }
  if (CreateAndQuery(to).empty()) {
    return Missing("RedirectChannel: no such channel (to)", Mention(to));
  }
  for (const std::string& name : names) {
    if (const LoggingResult failure = Redirect(name, Mention(to))) return failure;
  }
  return LOGGING_RC_NOERROR;
}

LoggingResult ChannelManager::Redirect(const std::string& from, const std::string& to) {
  Backend& source = *map_.Find(from);
  source.SetRedirection(to);
  if (!map_.ValidateChannel(from)) {
    source.SetRedirection({});
    LogTrace("RedirectChannel: invalid redirection %s->%s", from.c_str(), to.c_str());
    return LOGGING_RC_ENDLESS_LOOP;
  }
  LogTrace("RedirectChannel: %s->%s", from.c_str(), to.c_str());
  return LOGGING_RC_NOERROR;
}

std::string ChannelManager::GetRedirect(ChannelName channel) {
  if (Refuse("GetRedirect", channel.IsSingle())) return {};
  const Reading reading(lock_);
  const Backend* backend = Find(channel);
  return backend ? backend->GetRedirection() : std::string();
}

// Properties

LoggingResult ChannelManager::GetProperty(ChannelName channel, std::string_view property,
                                          std::string& value) {
  if (Refuse("GetProperty", channel.IsSingle())) return LOGGING_RC_INVALID_PARAM;
  Reading reading(lock_);
  AutoCreate(channel, reading);
  Backend* backend = Find(channel);
  return backend ? backend->GetProperty(property, value) : LOGGING_RC_CHANNEL_DOES_NOT_EXIST;
}

LoggingResult ChannelManager::GetDWordProperty(ChannelName channel, std::string_view property,
                                               uint32_t& value) {
  if (Refuse("GetDWordProperty", channel.IsSingle())) return LOGGING_RC_INVALID_PARAM;
  Reading reading(lock_);
  AutoCreate(channel, reading);
  Backend* backend = Find(channel);
  return backend ? backend->GetDWordProperty(property, value) : LOGGING_RC_CHANNEL_DOES_NOT_EXIST;
}

LoggingResult ChannelManager::SetProperty(ChannelName channels, const char* property,
                                          const char* value) {
  if (Refuse("SetProperty", !channels.IsReserved() && property)) return LOGGING_RC_INVALID_PARAM;
  const Writing writing(lock_);
  const std::vector<std::string> names = CreateAndQuery(channels);
  if (names.empty()) return Missing("SetProp: channel does not exist", Mention(channels));
  const char* shown = value ? value : "<clear>";
  for (const std::string& name : names) {
    if (const LoggingResult failure =
            map_.Find(name)->SetProperty(property, Common::ViewOrEmpty(value))) {
      LogTrace("SetProp: channel=%s %s=%s. Failed rc=%i", name.c_str(), property, shown, failure);
      return failure;
    }
    LogTrace("SetProp: channel=%s %s=%s", name.c_str(), property, shown);
  }
  return LOGGING_RC_NOERROR;
}

std::vector<std::string> ChannelManager::GetPropertyName(ChannelName channel, bool custom) {
  if (Refuse("GetPropertyName", channel.IsSingle())) return {};
  const Reading reading(lock_);
  const Backend* backend = Find(channel);
  return backend ? backend->GetPropertyName(custom) : std::vector<std::string>();
}

// Events

void ChannelManager::Deliver(LogEvent& event) {
  const ChannelName channel = event.GetChannelID();
  Reading reading(lock_);
  AutoCreate(channel, reading);
  map_.DeliverEvent(channel, event);
}

void ChannelManager::FlushBuffers() {
  const Reading reading(lock_);
  for (const auto& [name, backend] : map_.All()) backend->FlushBuffers();
}

std::optional<uint64_t> ChannelManager::GetUsageCount(ChannelName channel) {
  if (Refuse("GetUsageCount", channel.IsSingle())) return std::nullopt;
  const Reading reading(lock_);
  const Backend* backend = Find(channel);
  if (!backend) return std::nullopt;
  return backend->GetUsageCount();
}

AccessMap ChannelManager::GetAccessMap() {
  const Reading reading(lock_);
  AccessMap counts = map_.Statistics().Get();
  for (const auto& [name, backend] : map_.All()) {
    if (backend->GetUsageCount() != 0) counts.emplace(name, 0);
  }
  return counts;
}

}  // namespace Logging
