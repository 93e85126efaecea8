#pragma once

#include <cstddef>
#include <string>
#include <vector>

namespace Platform {

struct StackFrame {
  const void* Address = nullptr;  // where its call returns to
  std::string Place;              // the module and the address inside it, as addr2line takes them
  std::string Symbol;  // still mangled; empty when the module exports none for the address
  size_t Offset = 0;   // from the symbol
};

// At most `limit` frames of the calling thread, beginning with the caller's.
std::vector<StackFrame> CaptureStackFrames(size_t limit);

}  // namespace Platform
