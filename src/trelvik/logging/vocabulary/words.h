// The words in which control commands, configuration files and properties describe channels.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "trelvik/logging/vocabulary/channel_config.h"

namespace Logging {

// Names as replies write them. A value without a name gives an empty text.
std::string_view GetTypeString(ChannelType type);
std::string_view GetLevelString(int level);
// "OF_TID | OF_NATIVE_EOL", or "<none>".
std::string GetFlagsString(uint32_t flags);
// The name of a failure; any other code in decimal.
std::string FormatError(uint32_t code);

// The default configuration of the type of exactly that name. Null for an unknown name, and for
// custom and gate channels, which only code may set up.
std::unique_ptr<ChannelConfig> CreateDescribableConfig(std::string_view type_name);
// "warning", "WARN" and their like; no numbers.
std::optional<int> StringToLevel(std::string_view word);
// Adds a flag given by name, in any letter case, or flags given as a number. False for anything
// else.
bool AppendFlag(std::string_view word, uint32_t& flags);
// The plain word of each flag, as "tzd" for OF_TZD.
std::map<std::string_view, uint32_t> GetFlagWords();

// A whole text as a number: decimal, or hexadecimal as "0x1F" or "1Fh". The empty text is 0.
std::optional<int64_t> StrTol(std::string_view text);
// The decimal number that the text begins with, else 0. "-1" is kNoLimit.
uint32_t ParseDword(std::string_view text);
// True for "1", "yes" and "true" in any letter case.
bool ParseBool(std::string_view text);
// What ParseBool accepts is chunked gzip, "old" compresses rotated files, the rest is plain.
enum LogScopeConfig::Compression ParseCompression(std::string_view text);

// Reads "key=value,key=value". The first value of a key counts; pieces without '=' do not.
using ParamList = std::map<std::string, std::string, std::less<>>;
ParamList ParseParams(std::string_view text);
std::string GetParam(const ParamList& params, std::string_view key, std::string_view fallback = {});

// The pieces between the separators, without the empty ones.
std::vector<std::string> Split(std::string_view text, char separator);

}  // namespace Logging
