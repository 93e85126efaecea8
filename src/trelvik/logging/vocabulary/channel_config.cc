#include "trelvik/logging/vocabulary/channel_config.h"

#include <algorithm>
#include <new>
#include <type_traits>
#include <utility>

#include "trelvik/core/debug/assertion.h"
#include "trelvik/core/text/string.h"
#include "trelvik/logging/vocabulary/config_stream.h"
#include "trelvik/logging/vocabulary/memory.h"

namespace Logging {
namespace {

using Common::ViewOrEmpty;

// Calls `visit` with each field of a configuration and its twin in the record, in stream order.
template <class Config, class Record, class Visitor>
void ForEachField(Config& config, Record& record, Visitor visit) {
  using Kind = std::remove_const_t<Config>;
  visit(config.Enabled, record.Enabled);
  visit(config.Level, record.Level);
  visit(config.Flags, record.Flags);
  visit(config.MsgPrefix, record.MsgPrefix);
  if constexpr (std::is_same_v<Kind, FileConfig>) {
    visit(config.Append, record.Append);
    visit(config.OneDay, record.OneDay);
    visit(config.MaxSize, record.MaxSize);
    visit(config.File, record.File);
  } else if constexpr (std::is_same_v<Kind, CustomConfig>) {
    visit(config.TracerIf, record.TracerIf);
  } else if constexpr (std::is_same_v<Kind, LogScopeConfig>) {
    visit(config.Folder, record.Folder);
    visit(config.Prefix, record.Prefix);
    visit(config.Extension, record.Extension);
    visit(config.MaxSize, record.MaxSize);
    visit(config.MaxFiles, record.MaxFiles);
    visit(config.Compression, record.Compression);
    visit(config.OneDay, record.OneDay);
  } else if constexpr (std::is_same_v<Kind, GateConfig>) {
    visit(config.Server, record.Server);
    visit(config.Port, record.Port);
    visit(config.Filter, record.Filter);
  } else if constexpr (std::is_same_v<Kind, FileFolderConfig>) {
    visit(config.MaxSize, record.MaxSize);
    visit(config.MaxFiles, record.MaxFiles);
    visit(config.MaxAge, record.MaxAge);
    visit(config.ScanPeriod, record.ScanPeriod);
    visit(config.Folder, record.Folder);
    visit(config.File, record.File);
    visit(config.Prefix, record.Prefix);
    visit(config.Extension, record.Extension);
  } else if constexpr (std::is_same_v<Kind, SharedFileConfig>) {
    visit(config.MaxSize, record.MaxSize);
    visit(config.Timeout, record.Timeout);
    visit(config.File, record.File);
    visit(config.OneDay, record.OneDay);
  }
}

template <class Field, class Type>
constexpr bool kIs = std::is_same_v<std::remove_cvref_t<Field>, Type>;

}  // namespace

std::unique_ptr<ChannelConfig> ChannelConfig::Create(const _log_channel_config* record) {
  if (!record || record->Size < sizeof(_log_channel_config)) return nullptr;
  std::unique_ptr<ChannelConfig> config = CreateDefault(ChannelType{record->Type});
  if (!config || !config->Load(*record)) return nullptr;
  return config;
}

std::unique_ptr<ChannelConfig> ChannelConfig::CreateDefault(ChannelType type) {
  switch (type) {
    case ChannelType::kNull:
      return std::make_unique<NullConfig>();
    case ChannelType::kDebugger:
      return std::make_unique<DebuggerConfig>();
    case ChannelType::kConsole:
      return std::make_unique<ConsoleConfig>();
    case ChannelType::kFile:
      return std::make_unique<FileConfig>();
    case ChannelType::kCustom:
      return std::make_unique<CustomConfig>();
    case ChannelType::kLogScope:
      return std::make_unique<LogScopeConfig>();
    case ChannelType::kGate:
      return std::make_unique<GateConfig>();
    case ChannelType::kFileFolder:
      return std::make_unique<FileFolderConfig>();
    case ChannelType::kSharedFile:
      return std::make_unique<SharedFileConfig>();
  }
  return nullptr;
}

// The common fields: the kinds' own copy assignments end up here.
ChannelConfig& ChannelConfig::operator=(const ChannelConfig& source) = default;

std::unique_ptr<ChannelConfig> ChannelConfig::Clone() const {
  std::unique_ptr<ChannelConfig> copy = Alloc();
  *copy = *this;
  return copy;
}

template <class Kind, class Record, ChannelType kType>
ChannelConfig& BaseConfig<Kind, Record, kType>::operator=(const ChannelConfig& source) {
  SAFE_ASSERT(GetType() == source.GetType());
  if (GetType() != source.GetType()) return *this;
  return static_cast<Kind&>(*this) = static_cast<const Kind&>(source);
}

template <class Kind, class Record, ChannelType kType>
std::unique_ptr<ChannelConfig> BaseConfig<Kind, Record, kType>::Alloc() const {
  return std::make_unique<Kind>();
}

template <class Kind, class Record, ChannelType kType>
bool BaseConfig<Kind, Record, kType>::Load(const _log_channel_config& record) {
  if (record.Size != sizeof(Record)) return false;
  ForEachField(static_cast<Kind&>(*this), static_cast<const Record&>(record),
               [](auto& field, auto twin) {
                 if constexpr (kIs<decltype(field), std::string>) {
                   field = ViewOrEmpty(twin);
                 } else {
                   field = twin;
                 }
               });
  return true;
}

template <class Kind, class Record, ChannelType kType>
_log_channel_config* BaseConfig<Kind, Record, kType>::CreateLogConfig() const {
  const auto& self = static_cast<const Kind&>(*this);
  Record head{};
  head.Size = sizeof(Record);
  head.Type = static_cast<uint32_t>(kType);

  size_t size = sizeof(Record);
  ForEachField(self, head, [&](const auto& field, auto&) {
    if constexpr (kIs<decltype(field), std::string>) size += field.size() + 1;
  });
  if (!std::in_range<uint32_t>(size)) return nullptr;
  auto* block = static_cast<char*>(Logging_Malloc(static_cast<uint32_t>(size)));
  if (!block) return nullptr;

  char* next_text = block + sizeof(Record);
  ForEachField(self, head, [&](const auto& field, auto& twin) {
    if constexpr (kIs<decltype(field), std::string>) {
      twin = next_text;
      next_text = std::copy_n(field.c_str(), field.size() + 1, next_text);
    } else if constexpr (kIs<decltype(field), TracerRef>) {
      twin = field.get();
    } else {
      twin = field;
    }
  });
  return new (block) Record(head);
}

template <class Kind, class Record, ChannelType kType>
void BaseConfig<Kind, Record, kType>::operator>>(Serializer& stream) const {
  stream << static_cast<uint32_t>(kType);
  const Record unused{};
  ForEachField(static_cast<const Kind&>(*this), unused, [&](const auto& field, auto) {
    if constexpr (!kIs<decltype(field), TracerRef>) stream << field;
  });
}

template <class Kind, class Record, ChannelType kType>
void BaseConfig<Kind, Record, kType>::operator<<(Deserializer& stream) {
  const uint64_t start = stream.Position();
  uint32_t type = 0;
  stream >> type;
  if (ChannelType{type} != kType) throw StreamFailure{start};
  const Record unused{};
  ForEachField(static_cast<Kind&>(*this), unused, [&](auto& field, auto) {
    if constexpr (!kIs<decltype(field), TracerRef>) stream >> field;
  });
}

template class BaseConfig<NullConfig, _log_null_channel_config, ChannelType::kNull>;
template class BaseConfig<DebuggerConfig, _log_debugger_channel_config, ChannelType::kDebugger>;
template class BaseConfig<ConsoleConfig, _log_console_channel_config, ChannelType::kConsole>;
template class BaseConfig<FileConfig, _log_file_channel_config, ChannelType::kFile>;
template class BaseConfig<CustomConfig, _log_custom_channel_config, ChannelType::kCustom>;
template class BaseConfig<LogScopeConfig, _log_logscope_config, ChannelType::kLogScope>;
template class BaseConfig<GateConfig, _log_gate_channel_config, ChannelType::kGate>;
template class BaseConfig<FileFolderConfig, _log_file_folder_channel_config,
                          ChannelType::kFileFolder>;
template class BaseConfig<SharedFileConfig, _log_shared_file_channel_config,
                          ChannelType::kSharedFile>;

FileConfig::FileConfig(const char* file, bool append, uint32_t max_size, bool one_day)
    : Append(append), OneDay(one_day), MaxSize(max_size), File(ViewOrEmpty(file)) {}

LogScopeConfig::LogScopeConfig(const char* prefix, uint32_t max_size, uint32_t max_files,
                               enum Compression compression, bool one_day)
    : Prefix(ViewOrEmpty(prefix)),
      MaxSize(max_size),
      MaxFiles(max_files),
      Compression(compression),
      OneDay(one_day) {}

GateConfig::GateConfig(uint32_t port, const char* server, const char* msg_prefix, bool filter)
    : Server(ViewOrEmpty(server).empty() ? "127.0.0.1" : server), Port(port), Filter(filter) {
  MsgPrefix = ViewOrEmpty(msg_prefix);
}

FileFolderConfig::FileFolderConfig(std::string folder, const char* prefix, const char* extension,
                                   uint32_t max_files, uint32_t max_age, uint32_t max_size,
                                   uint32_t scan_period, const char* file)
    : MaxSize(max_size),
      MaxFiles(max_files),
      MaxAge(max_age),
      ScanPeriod(scan_period),
      Folder(std::move(folder)),
      File(ViewOrEmpty(file)),
      Prefix(ViewOrEmpty(prefix)),
      Extension(ViewOrEmpty(extension)) {}

}  // namespace Logging
