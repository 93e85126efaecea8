#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "trelvik/core/text/string.h"

// Base64 with the standard alphabet of RFC 4648.
namespace Base64 {

// Without line breaks; `pad` completes the last group with '='. For UTF-16, Widen the result.
std::string Encode(std::span<const uint8_t> bytes, bool pad = true);
std::string Encode(std::string_view bytes, bool pad = true);

// Skips blanks, tabs and line ends. None for any other character outside the alphabet, for a last
// group of one character, for data after the padding and, when `strict`, for missing padding.
std::optional<std::vector<uint8_t>> Decode(std::string_view text, bool strict = true);
std::optional<std::vector<uint8_t>> Decode(Common::StringView text, bool strict = true);

}  // namespace Base64
