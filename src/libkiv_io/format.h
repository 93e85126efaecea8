// printf into a string.
#pragma once

#include <cstdarg>
#include <string>

#include "platform/export.h"

[[gnu::format(printf, 1, 2)]] TRELVIK_EXPORT std::string kiv_format(const char* format, ...);
[[gnu::format(printf, 1, 0)]] TRELVIK_EXPORT std::string kiv_vformat(const char* format,
                                                                     va_list arguments);
