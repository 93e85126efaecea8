#include "trelvik/core/debug/dump_stack.h"

#include <cxxabi.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "platform/stack_frames.h"

namespace Common {
namespace {

constexpr size_t kLineCapacity = 4096;

std::string FormatFrame(const Platform::StackFrame& frame) {
  const char* const place = frame.Place.c_str();
  const char* const symbol = frame.Symbol.c_str();
  const std::unique_ptr<char, decltype(&std::free)> name(
      abi::__cxa_demangle(symbol, nullptr, nullptr, nullptr), &std::free);

  std::array<char, kLineCapacity> line;
  if (frame.Symbol.empty()) {
    std::snprintf(line.data(), line.size(), "%-40s", place);
  } else if (name != nullptr) {
    std::snprintf(line.data(), line.size(), "%-30s %-40s %zu", place, name.get(), frame.Offset);
  } else {
    std::snprintf(line.data(), line.size(), "%-30s %-38s() %zu", place, symbol, frame.Offset);
  }
  return line.data();
}

}  // namespace

bool DumpStack(const DumpStackParam& param) {
  auto frames = Platform::CaptureStackFrames(static_cast<size_t>(std::max(param.FrameCount, 0)));
  const auto first = std::ranges::find(frames, param.From, &Platform::StackFrame::Address);
  if (first != frames.end()) frames.erase(frames.begin(), first);
  int index = 0;
  for (const Platform::StackFrame& frame : frames) {
    if (!param.Callback(index++, FormatFrame(frame))) return false;
  }
  return !frames.empty();
}

}  // namespace Common
