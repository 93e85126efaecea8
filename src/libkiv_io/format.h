// printf into a string.
#pragma once

#include <cstdarg>
#include <string>

#include "platform/export.h"

[[gnu::format(printf, 1, 2)]] TRELVIK_EXPORT std::string kiv_format(const char* format, ...);
[[gnu::format(printf, 1, 0)]] TRELVIK_EXPORT std::string kiv_vformat(const char* format,
                                                                     va_list arguments);

// Inside a function whose last parameters are `format, ...`: the text that they give.
#define KIV_FORMAT_ARGUMENTS(format)                     \
  ({                                                     \
    va_list arguments_;                                  \
    va_start(arguments_, format);                        \
    std::string text_ = kiv_vformat(format, arguments_); \
    va_end(arguments_);                                  \
    text_;                                               \
  })
