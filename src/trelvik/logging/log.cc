#include "trelvik/logging/log.h"

#include <exception>

#include "trelvik/core/debug/assertion.h"
#include "trelvik/logging/formatters.h"

void Log(_log_line_tag tag, int level, const char* format, ...) {
  SAFE_ASSERT(format);
  va_list arguments;
  va_start(arguments, format);
  Logging_LogWithTag(nullptr, level, tag, format, arguments);
  va_end(arguments);
}

void Log(_log_line_tag tag, int level, Logging::Channel channel, const char* format, ...) {
  SAFE_ASSERT(format);
  va_list arguments;
  va_start(arguments, format);
  Logging_LogWithTag(channel.Name, level, tag, format, arguments);
  va_end(arguments);
}

namespace Logging {

void LogError(int level, const Common::Error& error, const char* channel) {
  _log_tracer_t* tracer = Logging_GetTracer();
  tracer->TraceError(tracer, channel, level, ErrorFormatter::ToRecord(error));
}

Section::Section(const char* channel, int level, _log_line_tag tag)
    : channel_(channel),
      level_(level),
      enabled_(Logging_CheckLevel(channel, level)),
      tag_(tag),
      exceptions_at_entry_(std::uncaught_exceptions()) {}

Section::~Section() {
  if (!enabled_) return;
  const bool by_exception = std::uncaught_exceptions() > exceptions_at_entry_;
  Logging_LogLeaveSection(tag_, level_, channel_, &info_, by_exception);
}

void Section::Enter(const char* format, ...) {
  if (!enabled_) return;
  va_list arguments;
  va_start(arguments, format);
  Logging_LogEnterSection(tag_, level_, channel_, &info_, format, arguments);
  va_end(arguments);
}

}  // namespace Logging
