#include "trelvik/logging/manager/channel_map.h"

#include <algorithm>

#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/manager/selector.h"

namespace Logging {
namespace {

// False when it was there already.
bool MarkVisited(const Backend* backend, std::pmr::vector<const Backend*>& visited) {
  if (std::ranges::count(visited, backend) > 0) return false;
  visited.push_back(backend);
  return true;
}

}  // namespace

std::optional<ChannelType> PredefinedType(std::string_view name) {
  if (name == "null") return ChannelType::kNull;
  if (name == "debugger" || name == kPanicChannel) return ChannelType::kDebugger;
  return std::nullopt;
}

std::vector<std::string> ChannelMap::Names() const {
  std::vector<std::string> names;
  for (const auto& [name, backend] : channels_) names.push_back(name);
  return names;
}

Backend* ChannelMap::Find(std::string_view name) const {
  const auto found = channels_.find(name);
  return found == channels_.end() ? nullptr : found->second.get();
}

std::vector<std::string> ChannelMap::QueryChannels(ChannelName name) const {
  if (name.IsSelector()) return SelectNames(name.Pattern(), Names());
  if (!Find(Normalize(name))) return {};
  return {std::string(Normalize(name))};
}

// Here and in Erase the old back end goes last: it may log as it goes, and then finds the map
// whole.
void ChannelMap::Put(const std::string& name, std::shared_ptr<Backend> backend) {
  channels_[name].swap(backend);
}

void ChannelMap::Erase(const std::string& name) {
  const Channels::node_type erased = channels_.extract(name);
  if (default_channel_ == name && !PredefinedType(name)) default_channel_ = "debugger";
  for (const auto& [other, backend] : channels_) {
    backend->RemoveLink(name);
    if (backend->GetRedirection() == name) backend->SetRedirection({});
  }
}

bool ChannelMap::ValidateChannel(std::string_view name) const {
  Visited visited;
  return Validate(name, visited);
}

bool ChannelMap::Validate(std::string_view name, Visited& visited) const {
  const Backend* backend = Find(name);
  if (!backend || !MarkVisited(backend, visited)) return false;
  const std::string& redirection = backend->GetRedirection();
  if (!redirection.empty() && !Validate(redirection, visited)) return false;
  return std::ranges::all_of(backend->GetLinks(),
                             [&](const std::string& link) { return Validate(link, visited); });
}

void ChannelMap::DeliverEvent(ChannelName name, LogEvent& event) {
  Visited visited(event.GetMemory());
  if (!name.IsSelector()) return Deliver(Normalize(name), event, visited);
  for (const std::string& selected : QueryChannels(name)) Deliver(selected, event, visited);
}

void ChannelMap::Deliver(std::string_view name, LogEvent& event, Visited& visited) {
  Backend* backend = Find(name);
  if (backend && !MarkVisited(backend, visited)) return;
  statistics_.CountEvent(name);
  if (!backend) return;
  if (!backend->GetRedirection().empty()) return Deliver(backend->GetRedirection(), event, visited);

  if (!backend->SkipEvent(event)) {
    // Ahead of the back end's lock, so that threads format side by side.
    if (const uint32_t flags = backend->GetFlags(); flags & BF_SERIALIZE) {
      event.FormatMessageText(flags);
    }
    backend->Deliver(event);
  }
  for (const std::string& link : backend->GetLinks()) Deliver(link, event, visited);
}

}  // namespace Logging
