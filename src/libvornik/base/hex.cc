#include "libvornik/base/hex.h"

#include <algorithm>

std::string hex_encode(std::span<const uint8_t> bytes) {
  constexpr char kDigits[] = "0123456789abcdef";
  std::string text;
  text.reserve(2 * bytes.size());
  for (const uint8_t byte : bytes) text += {kDigits[byte >> 4], kDigits[byte & 15]};
  return text;
}

std::string hex_dump_str(std::span<const uint8_t> bytes, size_t room) {
  if (room == 0) return {};
  const size_t longest = room - 1;
  if (bytes.size() <= longest / 2) return hex_encode(bytes);
  const size_t dots = std::min<size_t>(3, longest);
  return hex_encode(bytes.first(longest / 2)).substr(0, longest - dots).append(dots, '.');
}
