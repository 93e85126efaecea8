#include "trelvik/logging/control/commands.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <vector>

#include "platform/trusted_variable.h"
#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/string.h"
#include "trelvik/logging/manager/logging_manager.h"
#include "trelvik/logging/vocabulary/words.h"

namespace Logging {
namespace {

constexpr char kInvalidParameters[] = "Error: invalid parameters";
constexpr std::string_view kDefaultWord = "<default>";

struct Command {
  // The word at `index` as a channel's name.
  std::string Channel(size_t index) const {
    return Words[index] == kDefaultWord ? Logger().GetDefaultChannel() : Words[index];
  }

  const std::string& Text;
  std::vector<std::string> Words;
};

// Replies

std::string Outcome(LoggingResult result, std::string_view action) {
  if (result == LOGGING_RC_NOERROR) return "ok";
  return "Error: unable to " + std::string(action) + ": " + FormatError(result);
}

std::string MakeValue(std::string_view name, std::string_view value) {
  return std::string(name).append("=").append(value);
}

std::string MakeValue(std::string_view name, uint64_t value) {
  return MakeValue(name, std::to_string(value));
}

std::string Join(const std::vector<std::string>& items, char separator) {
  std::string joined;
  for (const std::string& item : items) {
    if (&item != items.data()) joined += separator;
    joined += item;
  }
  return joined;
}

// Reading and changing a configuration

std::string WithConfig(const std::string& channel,
                       const std::function<std::string(ChannelConfig&)>& reply) {
  std::unique_ptr<ChannelConfig> config;
  if (const LoggingResult failure = Logger().GetChannel(channel, config)) {
    return Outcome(failure, "retrieve channel config");
  }
  return reply(*config);
}

std::string Reconfigure(const std::string& channel,
                        const std::function<void(ChannelConfig&)>& change) {
  return WithConfig(channel, [&](ChannelConfig& config) {
    change(config);
    return Outcome(Logger().TuneChannel(channel, config), "reconfigure channel");
  });
}

void AppendProperties(const std::string& channel, bool custom, std::vector<std::string>& items) {
  bool needs_mark = custom;
  for (const std::string& name : Logger().GetPropertyName(channel, custom)) {
    std::string value;
    if (Logger().GetProperty(channel, name, value) != LOGGING_RC_NOERROR) continue;
    if (std::exchange(needs_mark, false)) items.push_back(MakeValue("props", 1));
    items.push_back(MakeValue(name, value));
  }
}

// The parameter word of "tune".
class TuneParameters {
 public:
  explicit TuneParameters(std::string_view text) : params_(ParseParams(text)) {}

  // False when the file or folder that the type needs is missing.
  bool ApplyTo(ChannelConfig& config) const {
    if (auto* file = dynamic_cast<FileConfig*>(&config)) {
      file->Append = ParseBool(GetParam(params_, "append", "1"));
      Read("maxSize", file->MaxSize);
      return Read("file", file->File);
    }
    if (auto* shared = dynamic_cast<SharedFileConfig*>(&config)) {
      Read("timeout", shared->Timeout);
      Read("maxSize", shared->MaxSize);
      return Read("file", shared->File);
    }
    if (auto* folder = dynamic_cast<FileFolderConfig*>(&config)) {
      Read("prefix", folder->Prefix);
      Read("extension", folder->Extension);
      Read("maxFiles", folder->MaxFiles);
      Read("maxAge", folder->MaxAge);
      Read("maxSize", folder->MaxSize);
      return Read("folder", folder->Folder);
    }
    if (auto* scope = dynamic_cast<LogScopeConfig*>(&config)) {
      Read("prefix", scope->Prefix);
      Read("maxSize", scope->MaxSize);
      Read("maxFiles", scope->MaxFiles);
      scope->Compression = ParseCompression(GetParam(params_, "compress", "1"));
    }
    return true;
  }

 private:
  void Read(std::string_view key, uint32_t& field) const {
    if (params_.contains(key)) field = ParseDword(GetParam(params_, key));
  }

  bool Read(std::string_view key, std::string& field) const {
    field = GetParam(params_, key);
    return !field.empty();
  }

  ParamList params_;
};

// The commands

std::string ConfigCommandHandler(const Command& command) {
  const std::string channel = command.Channel(1);
  return WithConfig(channel, [&](const ChannelConfig& config) {
    const std::string redirection = Logger().GetRedirect(channel);
    const std::string links = Join(Logger().GetLinks(channel), ' ');
    std::vector<std::string> items = {
        MakeValue("name", command.Words[1]),
        MakeValue("type", GetTypeString(config.GetType())),
        MakeValue("enabled", config.Enabled ? "yes" : "no"),
        MakeValue("level", GetLevelString(static_cast<int>(config.Level))),
        MakeValue("flags", GetFlagsString(config.Flags)),
        MakeValue("msgprefix", config.MsgPrefix),
        MakeValue("redirect", redirection.empty() ? "<not redirected>" : redirection),
        MakeValue("links", links.empty() ? "<no links>" : links)};
    AppendProperties(channel, /*custom=*/false, items);
    AppendProperties(channel, /*custom=*/true, items);
    return Join(items, ',') + ';';
  });
}

std::string DefaultCommandHandler(const Command& command) {
  if (command.Words.size() == 1) return MakeValue("name", Logger().GetDefaultChannel());
  if (command.Words.size() > 2) return kInvalidParameters;
  return Outcome(Logger().SetDefaultChannel(command.Words[1]), "set default channel");
}

std::string DeleteCommandHandler(const Command& command) {
  return Outcome(Logger().RemoveChannel(command.Channel(1)), "delete channel");
}

std::string DisableCommandHandler(const Command& command) {
  return Reconfigure(command.Channel(1), [](ChannelConfig& config) { config.Enabled = false; });
}

std::string EnableCommandHandler(const Command& command) {
  return Reconfigure(command.Channel(1), [](ChannelConfig& config) { config.Enabled = true; });
}

std::string FlagsCommandHandler(const Command& command) {
  if (command.Words.size() == 2) {
    return WithConfig(command.Channel(1), [](const ChannelConfig& config) {
      return MakeValue("flags", GetFlagsString(config.Flags));
    });
  }
  uint32_t flags = 0;
  for (size_t i = 2; i < command.Words.size(); ++i) {
    if (!AppendFlag(command.Words[i], flags)) return "Error: invalid flag: " + command.Words[i];
  }
  return Reconfigure(command.Channel(1), [&](ChannelConfig& config) { config.Flags = flags; });
}

std::string LevelCommandHandler(const Command& command) {
  if (command.Words.size() == 2) {
    return WithConfig(command.Channel(1), [](const ChannelConfig& config) {
      return std::string(GetLevelString(static_cast<int>(config.Level)));
    });
  }
  const std::optional<int> level = StringToLevel(command.Words[2]);
  if (!level) return "Error: invalid level identifier";
  return Reconfigure(command.Channel(1), [&](ChannelConfig& config) { config.Level = *level; });
}

std::string LinkCommandHandler(const Command& command) {
  return Outcome(Logger().LinkChannel(command.Channel(1), command.Channel(2)), "link channels");
}

std::string ListCommandHandler(const Command&) {
  std::vector<std::string> channels;
  Logger().ForEachChannel(
      [&](const std::string& name, bool is_default, const ChannelConfig& config) {
        channels.push_back(
            Join({MakeValue("name", name), MakeValue("type", GetTypeString(config.GetType())),
                  MakeValue("enabled", config.Enabled),
                  MakeValue("level", GetLevelString(static_cast<int>(config.Level))),
                  MakeValue("default", is_default)},
                 ','));
      });
  return Join(channels, ';');
}

std::string PropCommandHandler(const Command& command) {
  const std::string channel = command.Channel(1);
  const std::string name = command.Words[2].substr(0, command.Words[2].find('='));
  if (name != command.Words[2]) {
    // From the text, not from the word: a value may hold blanks.
    const char* value = command.Text.c_str() + command.Text.find('=') + 1;
    return Outcome(Logger().SetProperty(channel, name.c_str(), value), "set property");
  }
  std::string value;
  if (const LoggingResult failure = Logger().GetProperty(channel, name, value)) {
    return Outcome(failure, "get property");
  }
  const bool built_in = std::ranges::count(Logger().GetPropertyName(channel, false), name) > 0;
  return built_in ? MakeValue(name, value) : MakeValue("props", 1) + ',' + MakeValue(name, value);
}

std::string RedirectCommandHandler(const Command& command) {
  const char* target = command.Words[2].c_str();
  if (command.Words[2] == kDefaultWord) target = "";
  if (command.Words[2] == "<self>") target = ChannelName::Reserved();
  return Outcome(Logger().RedirectChannel(command.Channel(1), target), "set redirection");
}

std::string StatCommandHandler(const Command&) {
  std::vector<std::string> channels;
  for (const auto& [name, count] : Logger().GetAccessMap()) {
    const std::optional<uint64_t> usage = Logger().GetUsageCount(name);
    channels.push_back(
        Join({MakeValue("name", name), MakeValue("count", count),
              MakeValue("exists", usage.has_value()), MakeValue("usageCount", usage.value_or(0))},
             ','));
  }
  return Join(channels, ';');
}

// No code of this program registers a tracepoint, so there is none to show or to switch.
std::string TraceCommandHandler(const Command& command) {
  if (command.Words.size() > 3) return kInvalidParameters;
  return "Error: tracepoint with specified id is not registered";
}

std::string TuneCommandHandler(const Command& command) {
  const std::unique_ptr<ChannelConfig> config =
      CreateDescribableConfig(Common::ToLowerAscii(command.Words[2]));
  if (!config) return Outcome(LOGGING_RC_INVALID_PARAM, "tune channel");
  const TuneParameters parameters(command.Words.size() > 3 ? command.Words[3] : "");
  if (!parameters.ApplyTo(*config)) return "Error: invalid file name";
  return Outcome(Logger().TuneChannel(command.Channel(1), *config), "tune channel");
}

std::string UnlinkCommandHandler(const Command& command) {
  return Outcome(Logger().UnlinkChannel(command.Channel(1), command.Channel(2)), "unlink channels");
}

struct CommandEntry {
  std::string_view Word;
  size_t MinWords;
  std::string (*Handler)(const Command&);
};

constexpr CommandEntry kCommands[] = {
    {"config", 2, ConfigCommandHandler},     {"default", 1, DefaultCommandHandler},
    {"delete", 2, DeleteCommandHandler},     {"disable", 2, DisableCommandHandler},
    {"enable", 2, EnableCommandHandler},     {"flags", 2, FlagsCommandHandler},
    {"level", 2, LevelCommandHandler},       {"link", 3, LinkCommandHandler},
    {"list", 1, ListCommandHandler},         {"prop", 3, PropCommandHandler},
    {"redirect", 3, RedirectCommandHandler}, {"stat", 1, StatCommandHandler},
    {"trace", 1, TraceCommandHandler},       {"tune", 3, TuneCommandHandler},
    {"unlink", 3, UnlinkCommandHandler},
};

}  // namespace

std::string HandleCommand(const std::string& text) {
  const Command command{text, Split(text, ' ')};
  const std::string word = command.Words.empty() ? "" : Common::ToLowerAscii(command.Words[0]);
  const auto* entry = std::ranges::find(kCommands, word, &CommandEntry::Word);
  if (entry == std::end(kCommands)) return "Error: unsupported command";
  if (command.Words.size() < entry->MinWords) return kInvalidParameters;
  return entry->Handler(command);
}

void ProcessEnvironment(const char* variable) {
  for (const std::string& command :
       Split(Common::ViewOrEmpty(Platform::TrustedVariable(variable)), ';')) {
    HandleCommand(command);
  }
}

}  // namespace Logging
