// What a channel does, one class for each kind of channel.
//
//   Logging::FileConfig config("trace.log", /*append=*/true, 1 << 20, /*one_day=*/false);
//   config.Level = Logging::kDebug;
//   Logging::TuneChannel("trace", config);
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "trelvik/logging/vocabulary/constants.h"
#include "trelvik/logging/vocabulary/records.h"
#include "trelvik/logging/vocabulary/tracer_ref.h"

namespace Logging {

class Deserializer;
class Serializer;

class ChannelConfig {
 public:
  virtual ~ChannelConfig() = default;

  // The configuration that a flat record describes; null unless its type is known and its size is
  // that of the type's record.
  static std::unique_ptr<ChannelConfig> Create(const _log_channel_config* record);
  // The defaults of a type; null for an unknown one.
  static std::unique_ptr<ChannelConfig> CreateDefault(ChannelType type);

  ChannelType GetType() const { return type_; }
  // Whether such a channel writes an event of that level.
  bool Accepts(int level) const { return Enabled && level >= static_cast<int>(Level); }

  // Copies every field. A source of another type is a broken precondition and copies nothing.
  virtual ChannelConfig& operator=(const ChannelConfig& source) = 0;
  // The defaults of this kind.
  virtual std::unique_ptr<ChannelConfig> Alloc() const = 0;
  std::unique_ptr<ChannelConfig> Clone() const;

  // The flat form, or null when memory is short. One block holds the record and its texts; free
  // it with Logging_FreeChannelConfig.
  virtual _log_channel_config* CreateLogConfig() const = 0;

  // The stream form (config_stream.h). Reading throws StreamFailure.
  virtual void operator>>(Serializer& stream) const = 0;
  virtual void operator<<(Deserializer& stream) = 0;

  bool Enabled = true;
  uint32_t Level = kInformation;  // The lowest level that is written.
  uint32_t Flags;                 // OF_ bits.
  std::string MsgPrefix;          // A template (name_template.h) put in front of every message.

 protected:
  ChannelConfig(ChannelType type, uint32_t flags) : Flags(flags), type_(type) {}
  ChannelConfig(const ChannelConfig&) = default;

 private:
  virtual bool Load(const _log_channel_config& record) = 0;

  ChannelType type_;
};

// Gives a kind its conversions, all of them from one list of its fields in channel_config.cc.
template <class Kind, class Record, ChannelType kType>
class BaseConfig : public ChannelConfig {
 public:
  ChannelConfig& operator=(const ChannelConfig& source) override;
  std::unique_ptr<ChannelConfig> Alloc() const override;
  _log_channel_config* CreateLogConfig() const override;
  void operator>>(Serializer& stream) const override;
  void operator<<(Deserializer& stream) override;

 protected:
  explicit BaseConfig(uint32_t flags = kStandardFlags) : ChannelConfig(kType, flags) {}

 private:
  bool Load(const _log_channel_config& record) override;
};

// Drops every event.
struct NullConfig : BaseConfig<NullConfig, _log_null_channel_config, ChannelType::kNull> {
  using BaseConfig::operator=;
  NullConfig() = default;
};

// Writes to the debugger's window on hosts that have one, so nothing here.
struct DebuggerConfig
    : BaseConfig<DebuggerConfig, _log_debugger_channel_config, ChannelType::kDebugger> {
  using BaseConfig::operator=;
  DebuggerConfig() = default;
};

// Writes warnings and worse to standard error, the rest to standard output.
struct ConsoleConfig
    : BaseConfig<ConsoleConfig, _log_console_channel_config, ChannelType::kConsole> {
  using BaseConfig::operator=;
  ConsoleConfig() : BaseConfig(kStandardFlags | OF_HIGHLIGHT) {}
};

// Writes one file, and keeps one older generation under the same name with ".bak".
struct FileConfig : BaseConfig<FileConfig, _log_file_channel_config, ChannelType::kFile> {
  using BaseConfig::operator=;
  FileConfig() = default;
  FileConfig(const char* file, bool append, uint32_t max_size, bool one_day);

  bool Append = true;
  bool OneDay = false;         // Begin a new file with each calendar day.
  uint32_t MaxSize = 1 << 20;  // Bytes, or kNoLimit.
  std::string File;            // A template, relative to the log folder. Empty: <channel>.log.
};

// Hands every event to a tracer. The tracer may log, but must not change channels.
struct CustomConfig : BaseConfig<CustomConfig, _log_custom_channel_config, ChannelType::kCustom> {
  using BaseConfig::operator=;
  CustomConfig() = default;

  TracerRef TracerIf;
};

// Buffers its lines and writes them to a numbered set of rotating files.
struct LogScopeConfig : BaseConfig<LogScopeConfig, _log_logscope_config, ChannelType::kLogScope> {
  enum Compression : uint32_t {
    kPlain = 0,
    kChunkedGzip = 1,
    kCompressRotated = 2,  // Plain text, compressed whole once it has been rotated.
  };

  using BaseConfig::operator=;
  LogScopeConfig() = default;
  LogScopeConfig(const char* prefix, uint32_t max_size, uint32_t max_files,
                 enum Compression compression, bool one_day);

  std::string Folder;  // Empty: the log folder.
  std::string Prefix;
  std::string Extension = "log";
  uint32_t MaxSize = 1 << 20;
  uint32_t MaxFiles = 10;
  uint32_t Compression = kChunkedGzip;
  bool OneDay = false;
};

// Sends every event as a UDP packet to the receiver of another process.
struct GateConfig : BaseConfig<GateConfig, _log_gate_channel_config, ChannelType::kGate> {
  using BaseConfig::operator=;
  GateConfig() = default;
  // A null or empty server is "127.0.0.1".
  GateConfig(uint32_t port, const char* server, const char* msg_prefix, bool filter);

  std::string Server;  // An IPv4 address.
  uint32_t Port = 0;
  bool Filter = true;  // Send only what the receiver's channels would write.
};

// Writes one file for each hive into a folder, and deletes old files there.
struct FileFolderConfig
    : BaseConfig<FileFolderConfig, _log_file_folder_channel_config, ChannelType::kFileFolder> {
  // Stands for a week. Without a prefix, which tells the channel's files from those of others, it
  // is no limit.
  static constexpr uint32_t kUsualAge = kNoLimit - 1;

  using BaseConfig::operator=;
  FileFolderConfig() = default;
  FileFolderConfig(std::string folder, const char* prefix, const char* extension,
                   uint32_t max_files, uint32_t max_age, uint32_t max_size, uint32_t scan_period,
                   const char* file);

  uint32_t MaxSize = kNoLimit;
  uint32_t MaxFiles = kNoLimit;
  uint32_t MaxAge = kUsualAge;           // Hours.
  uint32_t ScanPeriod = 30 * 60 * 1000;  // Milliseconds.
  std::string Folder;
  std::string File;  // When set, the one file that takes all events.
  std::string Prefix;
  std::string Extension;
};

// Writes one file together with other processes.
struct SharedFileConfig
    : BaseConfig<SharedFileConfig, _log_shared_file_channel_config, ChannelType::kSharedFile> {
  using BaseConfig::operator=;
  SharedFileConfig() : BaseConfig(kStandardFlags | OF_PID | OF_PNAME) {}

  uint32_t MaxSize = 32 << 20;
  uint32_t Timeout = 3000;  // Milliseconds to wait for another writer.
  std::string File;
  bool OneDay = false;
};

}  // namespace Logging
