// The function interface of logging. Most code wants log.h; a program starts with initialize.h.
//
// Any thread may call any function at any time, also before Logging_InitializeEx, and none throws.
// A null or empty channel is the default channel. "null", "debugger" and "panic" come into being
// when they are first named; events for any other channel that does not exist are dropped.
#pragma once

#include <cstdarg>
#include <cstdint>

#include "trelvik/logging/vocabulary/constants.h"
#include "trelvik/logging/vocabulary/memory.h"
#include "trelvik/logging/vocabulary/records.h"

// Starts logging and returns the cookie that ends it; 0 without a record or when it is running.
// A panic tracer, whose reference passes to logging, hears of logging's own troubles until the
// channel "panic" is next tuned. For the main thread.
uint32_t Logging_InitializeEx(const _log_init_config_t* config, _log_tracer_t* panic_tracer);
// Removes all channels and stops the worker thread. 1 when the cookie was the current one.
int Logging_Deinitialize(uint32_t cookie);
// Applies the configuration files again. They are first read by the first event.
void Logging_ReadConfiguration();

// 1 when the channel exists and would write an event of the level. Level 0 asks whether it is
// enabled.
int Logging_CheckLevel(const char* channel, int level);

inline _log_line_tag Logging_BuildLineTag(const char* file, const char* function, uint32_t line) {
  return {file, function, line};
}

// A printf message, cut to 16382 bytes.
void Logging_LogWithTag(const char* channel, int level, _log_line_tag tag, const char* format,
                        va_list arguments);
// Bytes that take the place of the message as they are.
void Logging_LogBuffer(const char* channel, int level, const void* buffer, uint32_t length);
// The two lines of a Logging::Section. The format may be null.
void Logging_LogEnterSection(_log_line_tag tag, int level, const char* channel,
                             _log_enter_section_info* section, const char* format,
                             va_list arguments);
void Logging_LogLeaveSection(_log_line_tag tag, int level, const char* channel,
                             const _log_enter_section_info* section, uint8_t exception);
// The tracer that logs UTF-16 texts, fields and errors. It lives as long as the process.
_log_tracer_t* Logging_GetTracer();
// Returns when every channel has written what it had buffered.
void Logging_FlushBuffers();

// Creates the channel or gives it a new configuration. A change of type drops its links and its
// redirection.
LoggingResult Logging_TuneChannel(const char* channel, const _log_channel_config* config);
// Hands out a copy for Logging_FreeChannelConfig, or null on failure.
LoggingResult Logging_GetChannelConfig(const char* channel, _log_channel_config** config);
// From now on the events of `to` also reach `from`.
LoggingResult Logging_LinkChannel(const char* from, const char* to);
LoggingResult Logging_SetDefaultChannel(const char* channel);
// Hands out a copy of the name for Logging_Free.
void Logging_GetDefaultChannel(char** name);

void Logging_SetErrorFormatter(_log_error_formatter formatter);
void Logging_SetFieldFormatter(_log_fields_formatter formatter);
