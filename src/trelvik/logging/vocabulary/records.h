// The plain records that cross the function interface. Texts are NUL-terminated, and a null text
// counts as empty. Logging only reads the records it is handed.
#pragma once

#include <cstdint>

// The place of a log call.
struct _log_line_tag {
  const char* file;
  const char* function;  // The whole signature.
  uint32_t line;
};

// Kept by the caller from entering a section until leaving it; logging fills it on entry.
struct _log_enter_section_info {
  uint64_t Id;
  uint64_t StartSeconds;  // Since 1970.
  uint64_t StartMilliseconds;
};

// An error of a type that only the installed error formatter knows: here a Common::Error.
struct _log_error_t;

// A typed field that only the installed fields formatter looks into: here an EventField.
struct _log_event_field;

// A receiver of events. Every function takes the tracer itself first; a null channel is the
// default channel.
struct _log_tracer_t {
  void (*AddRef)(_log_tracer_t* self);
  int (*Release)(_log_tracer_t* self);
  void (*Trace)(_log_tracer_t* self, const char* channel, int level, uint16_t module, uint16_t code,
                const char16_t* text);
  void (*TraceWithFields)(_log_tracer_t* self, const char* channel, int level, uint16_t module,
                          uint16_t code, const char16_t* text, const _log_event_field* fields,
                          int count);
  void (*TraceError)(_log_tracer_t* self, const char* channel, int level,
                     const _log_error_t* error);
};

// Formatters fill the outputs that are not null. Their text is UTF-8 in a block of Logging_Malloc,
// which logging frees. A brief error text leaves out the causes.
using _log_error_formatter = void (*)(const char* channel, int level, const _log_error_t* error,
                                      char** text, uint8_t brief, uint16_t* module, uint16_t* code);
using _log_fields_formatter = void (*)(const char16_t* message, const _log_event_field* fields,
                                       int count, char** text);

// How logging starts.
struct _log_init_config_t {
  const char* LogFolder = nullptr;     // Empty: the executable's folder.
  const char* ConfigFolder = nullptr;  // Empty: the executable's folder.
  const char* ConfigFile = nullptr;    // For XmlConfigType::kNamedFile.
  uint8_t ControlPipe = 0;             // Serve the control socket.
  uint8_t Listener = 0;                // Receive events over UDP.
  uint32_t MinPort = 0;                // The UDP ports are MinPort <= port < MaxPort, or those of
  uint32_t MaxPort = 0;                // the default range unless both are given.
  uint32_t XmlConfigType = 0;          // A Logging::InitConfigBase::XmlConfigType.
};

// The flat form of the configurations in channel_config.h, which explains the fields.
struct _log_channel_config {
  uint32_t Size;  // Of the whole record of this type.
  uint32_t Type;
  uint8_t Enabled;
  uint32_t Level;
  uint32_t Flags;
  const char* MsgPrefix;
};

struct _log_null_channel_config : _log_channel_config {};
struct _log_debugger_channel_config : _log_channel_config {};
struct _log_console_channel_config : _log_channel_config {};

struct _log_file_channel_config : _log_channel_config {
  uint8_t Append;
  uint8_t OneDay;
  uint32_t MaxSize;
  const char* File;
};

struct _log_custom_channel_config : _log_channel_config {
  _log_tracer_t* TracerIf;  // Borrowed.
};

struct _log_logscope_config : _log_channel_config {
  const char* Folder;
  const char* Prefix;
  const char* Extension;
  uint32_t MaxSize;
  uint32_t MaxFiles;
  uint32_t Compression;
  uint8_t OneDay;
};

struct _log_gate_channel_config : _log_channel_config {
  const char* Server;
  uint32_t Port;
  uint8_t Filter;
};

struct _log_file_folder_channel_config : _log_channel_config {
  uint32_t MaxSize;
  uint32_t MaxFiles;
  uint32_t MaxAge;
  uint32_t ScanPeriod;
  const char* Folder;
  const char* File;
  const char* Prefix;
  const char* Extension;
};

struct _log_shared_file_channel_config : _log_channel_config {
  uint32_t MaxSize;
  uint32_t Timeout;
  const char* File;
  uint8_t OneDay;
};
