// How the program logs.
//
//   Log(LOG_TAG, Logging::kInformation, "DC: %s", url.c_str());
//   Log(LOG_TAG, Logging::kDebug, Logging::Channel("curl"), "%zu bytes", size);
//   Logging::LogError(Logging::kError, error);
//
// Any thread may log at any time. Nothing here throws or changes errno.
#pragma once

#include "trelvik/logging/logging.h"

namespace Common {
class Error;
}

// The place where it is written.
#define LOG_TAG Logging_BuildLineTag(__FILE__, __PRETTY_FUNCTION__, __LINE__)

namespace Logging {

// A channel name for Log. It is a type of its own, because a bare text could not be told from a
// format whose first argument is a text.
struct Channel {
  constexpr explicit Channel(const char* name) : Name(name) {}

  const char* Name;  // Null is the default channel.
};

// Logs an error, with its causes where the channel has OF_DUMPERROR, through Logging_GetTracer.
void LogError(int level, const Common::Error& error, const char* channel = nullptr);

// Logs the entry into a scope and, with the time it took, the exit from it. Whether it logs at all
// is decided once, by the channel's level at construction.
//
//   Logging::Section section("curl", Logging::kDebug, LOG_TAG);
//   section.Enter("url=%s", url);
class Section {
 public:
  // The channel's name must outlive the section.
  Section(const char* channel, int level, _log_line_tag tag);
  Section(const Section&) = delete;
  Section& operator=(const Section&) = delete;
  ~Section();

  // The format may be null.
  [[gnu::format(printf, 2, 3)]] void Enter(const char* format = nullptr, ...);

 private:
  const char* channel_;
  int level_;
  bool enabled_;
  _log_line_tag tag_;
  _log_enter_section_info info_{};
  int exceptions_at_entry_;
};

}  // namespace Logging

// Logs a printf message on the default channel, or on the named one.
[[gnu::format(printf, 3, 4)]] void Log(_log_line_tag tag, int level, const char* format, ...);
[[gnu::format(printf, 4, 5)]] void Log(_log_line_tag tag, int level, Logging::Channel channel,
                                       const char* format, ...);
