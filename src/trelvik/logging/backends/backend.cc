#include "trelvik/logging/backends/backend.h"

#include <algorithm>

#include "platform/running_process.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/vocabulary/name_template.h"
#include "trelvik/logging/vocabulary/words.h"

namespace Logging {
namespace {

thread_local const Backend::Visit* innermost_visit = nullptr;

}  // namespace

Backend::Visit::Visit(Backend& backend, bool lock)
    : backend_(backend), locked_(lock), outer_(innermost_visit) {
  if (locked_) backend_.lock_.Lock();
  innermost_visit = this;
}

Backend::Visit::~Visit() {
  innermost_visit = outer_;
  Unlock();
}

void Backend::Visit::Unlock() {
  if (std::exchange(locked_, false)) backend_.lock_.Unlock();
}

bool Backend::Visit::IsUnderWay(const Backend& backend) {
  for (const Visit* visit = innermost_visit; visit; visit = visit->outer_) {
    if (&visit->backend_ == &backend) return true;
  }
  return false;
}

void Backend::Inherit(const Backend& parents) {
  inherited_ = true;
  parents_file_ = parents.GetOwnFile();
  file_owner_ = parents.file_owner_;
  redirection_ = parents.redirection_;
  links_ = parents.links_;
  custom_properties_ = parents.custom_properties_;
  event_callback_ = parents.event_callback_;
}

bool Backend::IsParentsFile(const std::string& path) const {
  return path == parents_file_ && Platform::IsRunning(file_owner_);
}

LoggingResult Backend::SetConfig(const char* channel, const ChannelConfig& config) {
  const Visit visit(*this);
  properties_ = BuildPropertyArray();
  ChannelConfig& own = MutableConfig();
  own = config;
  uint32_t left_for_events = 0;
  own.MsgPrefix = ProcessTemplate(own.MsgPrefix, {.Allowed = kPidPlaceholder | kPnamePlaceholder},
                                  &left_for_events);
  prefix_resolved_ = left_for_events == 0;
  return ApplyConfig(channel);
}

void Backend::SetLevel(int level) {
  const Visit visit(*this);
  MutableConfig().Level = level;
}

uint32_t Backend::GetFlags() const {
  const uint32_t flags = (GetConfig().Flags & kAllOutputFlags) | backend_flags_;
  return prefix_resolved_ ? flags | BF_PREFIX_RESOLVED : flags;
}

bool Backend::SkipEvent(const LogEvent& event) const {
  return !GetConfig().Accepts(event.GetCommonData().Level);
}

void Backend::Deliver(LogEvent& event) {
  if (Visit::IsUnderWay(*this)) return;
  Visit visit(*this, backend_flags_ & BF_SERIALIZE);
  ++usage_count_;
  HandleEvent(event);
  if (!pending_trace_) return;
  const Trace trace = *std::exchange(pending_trace_, std::nullopt);
  visit.Unlock();
  LogTrace(trace.Level, "%s", trace.Text.c_str());
}

LoggingResult Backend::ReadLog(int, std::string&, int) { return kResultNoReadableLog; }

LoggingResult Backend::CreateSubchannel(const char*, const char*, std::string&) {
  return LOGGING_RC_UNSUPPORTED_BACKEND_TYPE;
}

std::vector<std::string> Backend::GetPropertyName(bool custom) const {
  std::vector<std::string> names;
  if (custom) {
    for (const auto& [name, value] : custom_properties_) names.push_back(name);
  } else {
    for (const Property& property : properties_) names.emplace_back(property.Name);
  }
  return names;
}

LoggingResult Backend::GetProperty(std::string_view name, std::string& value) {
  const Visit visit(*this);
  if (const Property* property = FindProperty(name)) {
    value = property->Get();
    return LOGGING_RC_NOERROR;
  }
  const auto custom = custom_properties_.find(name);
  if (custom == custom_properties_.end()) return LOGGING_RC_NO_SUCH_PROPERTY;
  value = custom->second;
  return LOGGING_RC_NOERROR;
}

LoggingResult Backend::GetDWordProperty(std::string_view name, uint32_t& value) {
  std::string text;
  if (const LoggingResult failure = GetProperty(name, text)) return failure;
  const std::optional<int64_t> number = StrTol(text);
  if (!number) return LOGGING_RC_PROPERTY_TYPE_MISMATCH;
  value = static_cast<uint32_t>(*number);
  return LOGGING_RC_NOERROR;
}

LoggingResult Backend::SetProperty(std::string_view name, std::string_view value) {
  if (name.empty()) return LOGGING_RC_INVALID_PARAM;
  const Visit visit(*this);
  const Property* property = FindProperty(name);
  if (!property) return SetCustomProperty(name, value);
  if (!property->Set) return LOGGING_RC_READ_ONLY;
  const std::optional<int64_t> number = StrTol(value);
  return number ? property->Set(*number) : LOGGING_RC_PROPERTY_TYPE_MISMATCH;
}

LoggingResult Backend::SetCustomProperty(std::string_view name, std::string_view value) {
  if (value.empty()) {
    const bool removed = custom_properties_.erase(std::string(name)) > 0;
    return removed ? LOGGING_RC_NOERROR : LOGGING_RC_NO_SUCH_PROPERTY;
  }
  if (!StrTol(value)) return LOGGING_RC_PROPERTY_TYPE_MISMATCH;
  custom_properties_[std::string(name)] = value;
  return LOGGING_RC_NOERROR;
}

const Property* Backend::FindProperty(std::string_view name) const {
  const auto found = std::ranges::find_if(
      properties_, [name](const Property& property) { return property.Name == name; });
  return found == properties_.end() ? nullptr : &*found;
}

std::optional<uint32_t> Backend::LogFileIndex(std::string_view property) {
  if (!property.starts_with(PROP_GET_LOG_FILE_PREFIX)) return std::nullopt;
  const std::optional<int64_t> index = StrTol(property.substr(PROP_GET_LOG_FILE_PREFIX.size()));
  if (!index) return std::nullopt;
  return std::in_range<uint32_t>(*index) ? static_cast<uint32_t>(*index) : UINT32_MAX;
}

LoggingResult Backend::AddLink(std::string_view channel) {
  // Control clients know this code for a link that is there already.
  if (std::ranges::count(links_, channel) > 0) return LOGGING_RC_CHANNEL_DOES_NOT_EXIST;
  links_.emplace_back(channel);
  return LOGGING_RC_NOERROR;
}

LoggingResult Backend::RemoveLink(std::string_view channel) {
  return std::erase(links_, channel) > 0 ? LOGGING_RC_NOERROR : LOGGING_RC_CHANNEL_DOES_NOT_EXIST;
}

void Backend::ReportEvent(_log_channel_event event, void* data, uint32_t size) const {
  if (event_callback_) event_callback_(event, data, size);
}

}  // namespace Logging
