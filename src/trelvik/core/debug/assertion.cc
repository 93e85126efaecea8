#include "trelvik/core/debug/assertion.h"

#include <array>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>

#include "platform/debugger.h"
#include "platform/trusted_variable.h"
#include "trelvik/core/debug/assertion_mode.h"
#include "trelvik/core/debug/dump_stack.h"

namespace Common {
namespace {

constexpr size_t kMessageCapacity = 540;
constexpr uint32_t kAssertionModule = 0;
constexpr uint32_t kAssertionCode = 27;
constexpr int kStackFrames = 32;

constinit std::atomic<AssertionLogger> event_sink = nullptr;
// The sink is the logging library, whose own assertions would come back here without end.
constinit thread_local bool handling_assertion = false;

struct Settings {
  std::optional<AssertionMode> Mode = kDefaultAssertionMode;
  std::FILE* Log = stderr;  // never closed: assertions may fail during exit too

  bool Has(AssertionMode bits) const { return (*Mode & bits) != 0; }
};

std::FILE* OpenLog() {
  const char* const name = Platform::TrustedVariable("TARVION_SAFE_ASSERT_LOGFILE");
  if (name == nullptr || name == std::string_view("stderr")) return stderr;
  if (name == std::string_view("stdout")) return stdout;
  std::FILE* const file = std::fopen(name, "ae");
  return file != nullptr ? file : stderr;
}

Settings ReadSettings() {
  const char* const value = Platform::TrustedVariable("TARVION_SAFE_ASSERT");
  if (value == nullptr || *value == '\0') return {};
  Settings settings{.Mode = ParseAssertionMode(value)};
  if (settings.Mode && settings.Has(kAssertLog)) settings.Log = OpenLog();
  return settings;
}

void WriteLine(std::FILE* log, const char* text) {
  std::fprintf(log, "%s\n", text);
  std::fflush(log);
}

void Report(const Settings& settings, const char* text) {
  if (settings.Has(kAssertLog)) WriteLine(settings.Log, text);
  const AssertionLogger sink = event_sink.load();
  if (settings.Has(kAssertEvent) && sink != nullptr) {
    sink(EventLevel::CriticalError, kAssertionModule, kAssertionCode, text);
  }
}

void ReportStack(const Settings& settings, const void* caller) {
  std::string stack;
  const auto collect = [&stack](int /*index*/, const std::string& line) {
    stack.append(stack.empty() ? "" : "\n").append(line);
    return true;
  };
  DumpStack({kStackFrames, collect, caller});
  if (!stack.empty()) Report(settings, stack.c_str());
}

void Handle(const Settings& settings, const char* expression, const char* message,
            const void* caller) {
  try {
    if (message != nullptr) Report(settings, message);
    if (settings.Has(kAssertStack) && settings.Has(kAssertLog | kAssertEvent)) {
      ReportStack(settings, caller);
    }
    if (settings.Has(kAssertBreak) || (settings.Has(kAssertMessageBox) && expression != nullptr)) {
      Platform::BreakIntoDebugger();
    }
  } catch (const std::exception&) {
    // Memory is short. The log has the message; the rest is not worth ending the process for.
  }
  if (settings.Has(kAssertAbort)) std::abort();
}

bool Process(const char* expression, const char* message, const void* caller) {
  static const Settings settings = ReadSettings();
  if (!settings.Mode) return false;
  if (handling_assertion) {
    if (message != nullptr) WriteLine(stderr, message);
    return true;
  }
  handling_assertion = true;
  Handle(settings, expression, message, caller);
  handling_assertion = false;
  return true;
}

}  // namespace
}  // namespace Common

void AssertionFailed(const char* expression, const char* file, int line) noexcept {
  const int callers_errno = errno;
  std::array<char, Common::kMessageCapacity> message;
  const int length =
      std::snprintf(message.data(), message.size(), "Assertion failed: %s, file %s, line %d",
                    expression, file, line);
  Common::Process(expression, length >= 0 ? message.data() : nullptr, __builtin_return_address(0));
  errno = callers_errno;
}

bool ProcessAssert(const char* expression, const char* message) noexcept {
  const int callers_errno = errno;
  const bool switched_on = Common::Process(expression, message, __builtin_return_address(0));
  errno = callers_errno;
  return switched_on;
}

void AssertionSetLogger(AssertionLogger logger) noexcept { Common::event_sink.store(logger); }
