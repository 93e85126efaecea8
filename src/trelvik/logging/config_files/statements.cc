#include "trelvik/logging/config_files/statements.h"

#include <algorithm>
#include <utility>

#include "trelvik/core/text/numbers.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/manager/logging_manager.h"
#include "trelvik/logging/vocabulary/words.h"

namespace Logging {
namespace {

// Fewer words than the control commands know, and in this letter case only.
constexpr std::pair<std::string_view, int> kLevelWords[] = {
    {"debug", kDebug},
    {"information", kInformation},
    {"info", kInformation},
    {"warning", kWarning},
    {"warn", kWarning},
    {"error", kError},
    {"critical_error", kCritical},
};

// The attributes of one element.
class XmlAccessor {
 public:
  explicit XmlAccessor(const xml_parser::tag& element) : element_(element) {}

  bool Has(std::string_view name) const { return element_.Attributes.contains(name); }
  std::string Text(std::string_view name) const { return element_.getCString(name); }

  bool Bool(std::string_view name, bool fallback) const {
    if (!Has(name)) return fallback;
    return Text(name) == "true" || element_.getInt(name) != 0;
  }

  // Leaves the field alone when the attribute is absent or no number.
  void Read(std::string_view name, uint32_t& field) const {
    uint64_t number = 0;
    if (TextToNumber(number, Text(name))) field = static_cast<uint32_t>(number);
  }

  // The same for a limit. People write 0, or a number beyond 32 bits, for none.
  void ReadLimit(std::string_view name, uint32_t& field) const {
    uint64_t number = 0;
    if (!TextToNumber(number, Text(name))) return;
    field = number == 0 ? kNoLimit : static_cast<uint32_t>(std::min<uint64_t>(number, kNoLimit));
  }

  int Level() const {
    if (!Has("level")) return kInformation;
    const std::string word = Text("level");
    for (const auto& [known, level] : kLevelWords) {
      if (word == known) return level;
    }
    LogTrace("GetEventLevel: invalid event level value: %s", word.c_str());
    return kInformation;
  }

 private:
  const xml_parser::tag& element_;
};

// A daily file has no size limit unless one is asked for.
void ReadRotation(const XmlAccessor& attributes, bool& one_day, uint32_t& max_size) {
  one_day = attributes.Bool("oneday", false);
  if (one_day) max_size = kNoLimit;
  attributes.ReadLimit("maxsize", max_size);
}

void ReadOwnAttributes(const XmlAccessor& attributes, ChannelConfig& config) {
  if (auto* file = dynamic_cast<FileConfig*>(&config)) {
    file->File = attributes.Text("file");
    file->Append = attributes.Bool("append", true);
    ReadRotation(attributes, file->OneDay, file->MaxSize);
  } else if (auto* shared = dynamic_cast<SharedFileConfig*>(&config)) {
    shared->File = attributes.Text("file");
    attributes.Read("timeout", shared->Timeout);
    ReadRotation(attributes, shared->OneDay, shared->MaxSize);
  } else if (auto* folder = dynamic_cast<FileFolderConfig*>(&config)) {
    folder->Folder = attributes.Text("folder");
    folder->File = attributes.Text("file");
    folder->Prefix = attributes.Text("prefix");
    folder->Extension = attributes.Text("extension");
    attributes.ReadLimit("maxfiles", folder->MaxFiles);
    attributes.ReadLimit("maxsize", folder->MaxSize);
    attributes.ReadLimit("maxage", folder->MaxAge);
    attributes.Read("scanperiod", folder->ScanPeriod);
  } else if (auto* scope = dynamic_cast<LogScopeConfig*>(&config)) {
    scope->Prefix = attributes.Text("prefix");
    scope->Compression = ParseCompression(attributes.Text("compress"));
    attributes.ReadLimit("maxfiles", scope->MaxFiles);
    ReadRotation(attributes, scope->OneDay, scope->MaxSize);
  }
}

uint32_t ReadFlags(const XmlAccessor& attributes, uint32_t flags) {
  if (attributes.Has("flags")) flags = 0;
  for (const std::string& word : Split(attributes.Text("flags"), ' ')) {
    if (!AppendFlag(word, flags)) LogTrace("GetFlags: invalid flag value: %s", word.c_str());
  }
  for (const auto& [name, bit] : GetFlagWords()) {
    if (bit == OF_NOSTDERR) continue;  // Switched by its opposite, "stderr".
    flags = attributes.Bool(name, flags & bit) ? flags | bit : flags & ~bit;
  }
  const bool use_stderr = attributes.Bool("stderr", !(flags & OF_NOSTDERR));
  return use_stderr ? flags & ~OF_NOSTDERR : flags | OF_NOSTDERR;
}

void ApplyProperty(const std::string& channel, const xml_parser::tag& element) {
  const XmlAccessor attributes(element);
  if (element.Name != "property" || !attributes.Has("name")) return;
  const std::string name = attributes.Text("name");
  const std::string value = Common::ConvertToUtf8(element.Text.front());
  Logger().SetProperty(channel, name.c_str(), value.c_str());

  const std::string type = attributes.Text("type");
  if (type == "dword") {
    uint32_t number = 0;
    if (Logger().GetDWordProperty(channel, name, number) != LOGGING_RC_NOERROR) {
      LogTrace("PropReader: invalid dword property: %s", value.c_str());
    }
  } else if (!type.empty() && type != "string") {
    LogTrace("PropReader: unsupported property type: %s", type.c_str());
  }
}

void ApplyChannel(const std::string& channel, const xml_parser::tag& element) {
  const XmlAccessor attributes(element);
  const std::unique_ptr<ChannelConfig> config = CreateDescribableConfig(attributes.Text("type"));
  if (!config) return;
  ReadOwnAttributes(attributes, *config);
  config->Enabled = attributes.Bool("enabled", true);
  config->Level = attributes.Level();
  config->MsgPrefix = attributes.Text("msgprefix");
  config->Flags = ReadFlags(attributes, config->Flags);
  Logger().TuneChannel(channel, *config);
  for (const auto& child : element.Children) ApplyProperty(channel, *child);
}

}  // namespace

void ApplyStatement(const xml_parser::tag& element) {
  const XmlAccessor attributes(element);
  if (!attributes.Has("id")) return;
  const std::string channel = attributes.Text("id");
  if (element.Name == "setlevel" && attributes.Has("level")) {
    Logger().SetLevel(channel, attributes.Level());
  } else if (element.Name == "redirect" && attributes.Has("to")) {
    Logger().RedirectChannel(channel, attributes.Text("to"));
  } else if (element.Name == "link" && attributes.Has("to")) {
    Logger().LinkChannel(channel, attributes.Text("to"));
  } else if (element.Name == "channel") {
    ApplyChannel(channel, element);
  } else if (element.Name == "default") {
    Logger().SetDefaultChannel(channel);
  }
}

}  // namespace Logging
