#include "trelvik/logging/vocabulary/words.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/numbers.h"

namespace Logging {
namespace {

// A value, the name that is written for it, and the lower-case words that are read as it.
template <class Value>
struct Term {
  bool IsMeantBy(std::string_view word) const {
    return !word.empty() && std::ranges::count(Words, word) > 0;
  }

  Value Meaning;
  std::string_view Name;
  std::array<std::string_view, 3> Words{};
};

constexpr Term<ChannelType> kTypes[] = {
    {ChannelType::kNull, "null"},
    {ChannelType::kDebugger, "debugger"},
    {ChannelType::kConsole, "console"},
    {ChannelType::kFile, "file"},
    {ChannelType::kCustom, "custom"},
    {ChannelType::kLogScope, "logscope"},
    {ChannelType::kGate, "gate"},
    {ChannelType::kFileFolder, "filefolder"},
    {ChannelType::kSharedFile, "sharedfile"},
};

constexpr Term<int> kLevels[] = {
    {kDebug, "DEBUG_TRACE", {"debug_trace", "debug"}},
    {kInformation, "INFORMATION", {"information", "info"}},
    {kWarning, "WARNING", {"warning", "warn"}},
    {kError, "ERROR_TRACE", {"error_trace", "error"}},
    {kCritical, "CRITICAL_ERROR", {"critical_error", "critical"}},
    {kBlocked, "BLOCKED", {"blocked"}},
};

// In the order in which they are written. The second word is the plain one.
constexpr Term<uint32_t> kFlags[] = {
    {OF_TIMESTAMP, "OF_TIMESTAMP", {"of_timestamp", "timestamp"}},
    {OF_TZD, "OF_TZD", {"of_tzd", "tzd"}},
    {OF_PNAME, "OF_PNAME", {"of_pname", "pname"}},
    {OF_PID, "OF_PID", {"of_pid", "pid"}},
    {OF_TID, "OF_TID", {"of_tid", "tid"}},
    {OF_SIGNATURE, "OF_SIGNATURE", {"of_signature", "signature", "sign"}},
    {OF_DUMPERROR, "OF_DUMPERROR", {"of_dumperror", "dumperror"}},
    {OF_DUMPLINE, "OF_DUMPLINE", {"of_dumpline", "dumpline"}},
    {OF_DUMPFUNCTION, "OF_DUMPFUNCTION", {"of_dumpfunction", "dumpfunction"}},
    {OF_NOLF, "OF_NOLF", {"of_nolf", "nolf"}},
    {OF_HIGHLIGHT, "OF_HIGHLIGHT", {"of_highlight", "highlight"}},
    {OF_DEBUG, "OF_DEBUG", {"of_debug", "debug"}},
    {OF_NOSTDERR, "OF_NOSTDERR", {"of_nostderr", "nostderr"}},
    {OF_NATIVE_EOL, "OF_NATIVE_EOL", {"of_eol", "eol"}},
};

constexpr Term<uint32_t> kFailures[] = {
    {LOGGING_RC_INTERNAL, "LOGGING_RC_INTERNAL"},
    {LOGGING_RC_INVALID_PARAM, "LOGGING_RC_INVALID_PARAM"},
    {LOGGING_RC_REMOVE_CONSOLIDATED, "LOGGING_RC_REMOVE_CONSOLIDATED"},
    {LOGGING_RC_ENDLESS_LOOP, "LOGGING_RC_ENDLESS_LOOP"},
    {LOGGING_RC_CHANNEL_IS_ALREADY_EXISTS, "LOGGING_RC_CHANNEL_IS_ALREADY_EXISTS"},
    {LOGGING_RC_CHANNEL_DOES_NOT_EXIST, "LOGGING_RC_CHANNEL_DOES_NOT_EXIST"},
    {LOGGING_RC_UNSUPPORTED_BACKEND_TYPE, "LOGGING_RC_UNSUPPORTED_BACKEND_TYPE"},
    {LOGGING_RC_NO_SUCH_PROPERTY, "LOGGING_RC_NO_SUCH_PROPERTY"},
    {LOGGING_RC_PROPERTY_TYPE_MISMATCH, "LOGGING_RC_PROPERTY_TYPE_MISMATCH"},
    {LOGGING_RC_NO_ACCESS, "LOGGING_RC_NO_ACCESS"},
    {LOGGING_RC_READ_ONLY, "LOGGING_RC_READ_ONLY"},
};

template <class Value, size_t kCount>
std::string_view NameOf(const Term<Value> (&terms)[kCount], Value value) {
  const auto* term = std::ranges::find(terms, value, &Term<Value>::Meaning);
  return term == std::end(terms) ? std::string_view() : term->Name;
}

template <class Value, size_t kCount>
std::optional<Value> MeaningOf(const Term<Value> (&terms)[kCount], std::string_view word) {
  const std::string lower = Common::ToLowerAscii(word);
  for (const Term<Value>& term : terms) {
    if (term.IsMeantBy(lower)) return term.Meaning;
  }
  return std::nullopt;
}

}  // namespace

std::string_view GetTypeString(ChannelType type) { return NameOf(kTypes, type); }

std::string_view GetLevelString(int level) { return NameOf(kLevels, level); }

std::string GetFlagsString(uint32_t flags) {
  std::string names;
  for (const Term<uint32_t>& flag : kFlags) {
    if (!(flags & flag.Meaning)) continue;
    if (!names.empty()) names += " | ";
    names += flag.Name;
  }
  return names.empty() ? "<none>" : names;
}

std::string FormatError(uint32_t code) {
  const std::string_view name = NameOf(kFailures, code);
  return name.empty() ? std::to_string(code) : std::string(name);
}

std::unique_ptr<ChannelConfig> CreateDescribableConfig(std::string_view type_name) {
  const auto* type = std::ranges::find(kTypes, type_name, &Term<ChannelType>::Name);
  if (type == std::end(kTypes)) return nullptr;
  if (type->Meaning == ChannelType::kCustom || type->Meaning == ChannelType::kGate) return nullptr;
  return ChannelConfig::CreateDefault(type->Meaning);
}

std::optional<int> StringToLevel(std::string_view word) { return MeaningOf(kLevels, word); }

bool AppendFlag(std::string_view word, uint32_t& flags) {
  if (const std::optional<uint32_t> flag = MeaningOf(kFlags, word)) {
    flags |= *flag;
    return true;
  }
  const std::optional<int64_t> number = StrTol(word);
  if (number) flags |= static_cast<uint32_t>(*number) & kAllOutputFlags;
  return number.has_value();
}

std::map<std::string_view, uint32_t> GetFlagWords() {
  std::map<std::string_view, uint32_t> words;
  for (const Term<uint32_t>& flag : kFlags) words.emplace(flag.Words[1], flag.Meaning);
  return words;
}

std::optional<int64_t> StrTol(std::string_view text) {
  int base = 16;
  if (text.starts_with("0x") || text.starts_with("0X")) {
    text.remove_prefix(2);
  } else if (text.ends_with('h') || text.ends_with('H')) {
    text.remove_suffix(1);
  } else {
    base = 10;
  }
  const std::string digits(text);
  char* end = nullptr;
  const int64_t value = std::strtoll(digits.c_str(), &end, base);
  if (*end != '\0') return std::nullopt;
  return value;
}

uint32_t ParseDword(std::string_view text) { return Core::FromString(text); }

bool ParseBool(std::string_view text) {
  const std::string lower = Common::ToLowerAscii(text);
  return lower == "1" || lower == "yes" || lower == "true";
}

enum LogScopeConfig::Compression ParseCompression(std::string_view text) {
  if (ParseBool(text)) return LogScopeConfig::kChunkedGzip;
  if (Common::ToLowerAscii(text) == "old") return LogScopeConfig::kCompressRotated;
  return LogScopeConfig::kPlain;
}

ParamList ParseParams(std::string_view text) {
  ParamList params;
  for (const std::string& piece : Split(text, ',')) {
    const size_t sign = piece.find('=');
    if (sign != std::string::npos) params.emplace(piece.substr(0, sign), piece.substr(sign + 1));
  }
  return params;
}

std::string GetParam(const ParamList& params, std::string_view key, std::string_view fallback) {
  const auto found = params.find(key);
  return found == params.end() ? std::string(fallback) : found->second;
}

std::vector<std::string> Split(std::string_view text, char separator) {
  std::vector<std::string> pieces;
  for (size_t start = 0; start < text.size();) {
    const size_t end = std::min(text.find(separator, start), text.size());
    if (end > start) pieces.emplace_back(text.substr(start, end - start));
    start = end + 1;
  }
  return pieces;
}

}  // namespace Logging
