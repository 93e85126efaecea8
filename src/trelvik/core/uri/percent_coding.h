#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "trelvik/core/error_code.h"
#include "trelvik/core/text/string.h"

namespace Common {

inline constexpr ErrorCode kUriNotUtf8{0x260003};
inline constexpr ErrorCode kUriBadEscape{0x260005};

// The delimiters that EncodeSymbols may leave as they are.
enum UriSymbols : uint32_t {
  kUriSlashes = 0x01,  // '/' and '\'
  kUriQuestionMark = 0x02,
  kUriColon = 0x04,
  kUriAmpersand = 0x08,
  kUriEquals = 0x10,
  kUriPlus = 0x20,
  kUriAt = 0x40,
  kUriPercent = 0x80,
  kUriSemicolon = 0x100,
};

// Writes as "%xx" every byte that has no place in a URI, and every delimiter not in `allowed`.
std::string EncodeSymbols(std::string_view text, uint32_t allowed);
String EncodeSymbols(StringView text, uint32_t allowed);

// Turns each "%xx" into its byte. A '%' too close to the end is copied; one before anything but
// two hexadecimal digits throws kUriBadEscape.
std::string DecodeSymbols(std::string_view text);

}  // namespace Common

namespace UriImpl {

// The UTF-8 text up to its first zero; throws kUriNotUtf8.
Common::String ToString(std::string_view text);

}  // namespace UriImpl
