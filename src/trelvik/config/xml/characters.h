#pragma once

#include <unicode/utf16.h>

#include <string_view>

// What the text reader and writer agree on about single characters.
namespace Xml {

inline constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

// Whether a code point may stand in a document as itself; any other needs a numeric reference.
constexpr bool IsLiteral(UChar32 c) {
  if (c < ' ') return c == '\t' || c == '\n' || c == '\r';
  return !U_IS_SURROGATE(c) && c != 0xFFFE && c != 0xFFFF;
}

}  // namespace Xml
