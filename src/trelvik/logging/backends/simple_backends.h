// The back ends that write nothing themselves.
#pragma once

#include "trelvik/logging/backends/backend.h"

namespace Logging {

class NullBackend final : public BaseBackend<NullConfig> {
 private:
  void HandleEvent(LogEvent&) override {}
  LoggingResult ApplyConfig(const char* channel) override;
};

// Our hosts have no debugger window to write to.
class DebuggerBackend final : public BaseBackend<DebuggerConfig> {
 private:
  void HandleEvent(LogEvent&) override {}
};

// Calls the configured tracer, on several threads at once. Errors, fields and UTF-16 texts reach it
// as they came; any other event as the body of its line, each byte widened.
class CustomBackend final : public BaseBackend<CustomConfig> {
 private:
  void HandleEvent(LogEvent& event) override;
  LoggingResult ApplyConfig(const char* channel) override;
};

}  // namespace Logging
