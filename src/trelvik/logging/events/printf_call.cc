#include "trelvik/logging/events/printf_call.h"

#include <algorithm>
#include <cstdio>

namespace Logging {

void PrintfCall::AppendTo(std::pmr::string& text, size_t limit) const {
  if (!format_) return;
  char usual[1024];
  const size_t length = std::min(Print(usual, sizeof usual), limit);
  if (length < sizeof usual) {
    text.append(usual, length);
    return;
  }
  const size_t start = text.size();
  text.resize(start + length);
  Print(&text[start], length + 1);
}

// Returns the length of the whole text.
size_t PrintfCall::Print(char* buffer, size_t size) const {
  va_list arguments;
  va_copy(arguments, arguments_);
  const int length = std::vsnprintf(buffer, size, format_, arguments);
  va_end(arguments);
  return std::max(length, 0);
}

}  // namespace Logging
