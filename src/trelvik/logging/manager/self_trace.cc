#include "trelvik/logging/events/self_trace.h"

#include "trelvik/core/debug/assertion.h"
#include "trelvik/logging/host/contain.h"
#include "trelvik/logging/manager/logging_manager.h"

namespace Logging {
namespace {

void Report(void (LoggingManager::*send)(LogEvent&), const CommonData& common, const char* format,
            va_list arguments) {
  if (Logger().Deinitializing()) return;
  SAFE_ASSERT(format);
  Contain([&] {
    const PrintfCall call(format, arguments);
    LogEvent event(common, FormatSource{&call});
    (Logger().*send)(event);
  });
}

}  // namespace

void PanicMessage(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Report(&LoggingManager::SendPanic, {kPanicChannel, kError}, format, arguments);
  va_end(arguments);
}

void LogTrace(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Report(&LoggingManager::SendEvent, {kTraceChannel, kInformation}, format, arguments);
  va_end(arguments);
}

void LogTrace(int level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Report(&LoggingManager::SendEvent, {kTraceChannel, level}, format, arguments);
  va_end(arguments);
}

void LogTraceAsync(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Report(&LoggingManager::SendEventAsync, {kTraceChannel, kInformation}, format, arguments);
  va_end(arguments);
}

}  // namespace Logging
