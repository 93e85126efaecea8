#pragma once

#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

#include "trelvik/core/text/string.h"

// Reads a whole text as a number in `base` (2 to 36); blanks may stand around it. With base 10
// the forms "0x1F" and "1Fh" are read as hexadecimal. False for a text without digits, for any
// other character and for a value beyond 64 bits; `out` then holds what was read so far.
[[nodiscard]] bool TextToNumber(uint64_t& out, std::string_view text, uint8_t base = 10);
[[nodiscard]] bool TextToNumber(uint64_t& out, Common::StringView text, uint8_t base = 10);

// Decorations of HexNumberToText.
enum HexNumberFlags : uint8_t {
  kHexUpperCaseMarks = 0x10,  // 'X' and 'H' in place of 'x' and 'h'
  kHexPrefix = 0x20,          // 0x0000001A
  kHexSuffix = 0x40,          // 00000001Ah
};

// Exactly eight upper-case hexadecimal digits, decorated as `flags` say.
Common::String HexNumberToText(uint32_t value, uint8_t flags = 0);

namespace Common {

// The number in decimal.
template <std::integral Integer>
String ToString(Integer value) {
  return Widen(std::to_string(value));
}

// A few numbers in a printf format; a text beyond 47 characters is cut.
template <typename... Numbers>
String PrintNumbers(const char* format, Numbers... numbers) {
  std::array<char, 48> text;
  std::snprintf(text.data(), text.size(), format, numbers...);
  return Widen(text.data());
}

// The number as "%g" prints it.
String ToString(double value);

// "0x" and lower-case digits without leading zeros: how codes and identifiers are shown.
String ToHexString(uint64_t value);

}  // namespace Common

namespace Core {

// The lenient reader: the low 32 bits of the decimal number that the text begins with, after
// white space and a sign; 0 when there is none. Of a narrow text only 63 characters count.
uint32_t FromString(Common::StringView text);
uint32_t FromString(std::string_view text);

namespace Detail {
// FromString of the `length` units at `offset`, of which only 63 count.
uint32_t ReadNumber(Common::StringView text, size_t offset, size_t length);
}  // namespace Detail

}  // namespace Core
