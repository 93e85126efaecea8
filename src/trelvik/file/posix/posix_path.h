#pragma once

// Names and paths on their way to the operating system and back.

#include <string>
#include <string_view>

#include "trelvik/core/text/utf8.h"

inline std::string ConvertFileNameToAscii(Common::StringView name) {
  return Common::ConvertToUtf8(name);
}

// Bytes that are no UTF-8 become U+FFFD, so such a name does not lead back to its entry.
inline Common::String ConvertFileNameFromAscii(std::string_view name) {
  return Common::ConvertFromUtf8(name);
}

// Appends `path` to `base` in normal form, by the text alone: an absolute path replaces the base,
// empty components and "." are dropped, and ".." takes one component off but never the root.
void GetPosixPath(std::string& base, std::string_view path);

// `path`, ending with a "/".
std::string WithTrailingSlash(std::string path);
