#pragma once

#include <limits>
#include <string>
#include <string_view>

// Letters and digits as protocols and commands know them: ASCII only, whatever the locale. A `unit`
// is a character of either width.

namespace Common {

constexpr bool IsAsciiDigit(int unit) { return unit >= '0' && unit <= '9'; }

constexpr bool IsAsciiLetter(int unit) {
  return (unit >= 'A' && unit <= 'Z') || (unit >= 'a' && unit <= 'z');
}

// 0 to 9 for the digits and 10 to 35 for the letters; for all else a value that no base admits.
constexpr unsigned AsciiDigitValue(int unit) {
  if (IsAsciiDigit(unit)) return unit - '0';
  if (IsAsciiLetter(unit)) return unit - (unit >= 'a' ? 'a' : 'A') + 10;
  return std::numeric_limits<unsigned>::max();
}

constexpr bool IsAsciiHexDigit(int unit) { return AsciiDigitValue(unit) < 16; }

// Lowers A to Z and nothing else.
inline std::string ToLowerAscii(std::string_view text) {
  std::string lower(text);
  for (char& letter : lower) {
    if (letter >= 'A' && letter <= 'Z') letter += 'a' - 'A';
  }
  return lower;
}

}  // namespace Common
