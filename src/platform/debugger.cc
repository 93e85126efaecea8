#include "platform/debugger.h"

#include <csignal>
#include <fstream>
#include <string>
#include <string_view>

namespace Platform {
namespace {

bool IsDebuggerAttached() {
  constexpr std::string_view kTracer = "TracerPid:";
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with(kTracer)) return line.find_first_of("123456789") != std::string::npos;
  }
  return false;
}

}  // namespace

void BreakIntoDebugger() {
  if (IsDebuggerAttached()) std::raise(SIGTRAP);
}

}  // namespace Platform
