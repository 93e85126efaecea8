#include "libkiv_io/format.h"

#include <cstdio>

std::string kiv_vformat(const char* format, va_list arguments) {
  va_list trial;
  va_copy(trial, arguments);
  char small[256];
  const int length = std::vsnprintf(small, sizeof small, format, trial);
  va_end(trial);
  if (length < 0) return format;
  if (static_cast<std::size_t>(length) < sizeof small) return std::string(small, length);

  std::string text(length, '\0');
  std::vsnprintf(text.data(), text.size() + 1, format, arguments);
  return text;
}

std::string kiv_format(const char* format, ...) { return KIV_FORMAT_ARGUMENTS(format); }
