#include "platform/stack_frames.h"

#include <dlfcn.h>
#include <execinfo.h>

#include <array>
#include <cstdio>
#include <string_view>

namespace Platform {
namespace {

size_t Distance(const void* from, const void* to) {
  return static_cast<size_t>(static_cast<const char*>(to) - static_cast<const char*>(from));
}

StackFrame Describe(const void* address) {
  Dl_info info{};
  if (dladdr(address, &info) == 0) info = {.dli_fname = "???"};
  const std::string_view path = info.dli_fname;
  std::array<char, 24> offset;
  std::snprintf(offset.data(), offset.size(), "+0x%zx", Distance(info.dli_fbase, address));

  StackFrame frame{.Address = address,
                   .Place = std::string(path.substr(path.rfind('/') + 1)) + offset.data()};
  if (info.dli_sname != nullptr) {
    frame.Symbol = info.dli_sname;
    frame.Offset = Distance(info.dli_saddr, address);
  }
  return frame;
}

}  // namespace

std::vector<StackFrame> CaptureStackFrames(size_t limit) {
  std::vector<void*> addresses(limit + 1);
  const int count = backtrace(addresses.data(), static_cast<int>(addresses.size()));
  std::vector<StackFrame> frames;
  for (int i = 1; i < count; ++i) frames.push_back(Describe(addresses[i]));
  return frames;
}

}  // namespace Platform
