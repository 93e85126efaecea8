#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Pairs of digits, with any blanks between them.
inline std::vector<uint8_t> BytesOfHex(std::string_view text) {
  std::vector<uint8_t> bytes;
  for (size_t at = 0; (at = text.find_first_not_of(' ', at)) != text.npos; at += 2) {
    bytes.push_back(static_cast<uint8_t>(std::stoi(std::string(text.substr(at, 2)), nullptr, 16)));
  }
  return bytes;
}
