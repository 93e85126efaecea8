#pragma once

#include <string>
#include <string_view>

namespace Common {

// Lowers A to Z and nothing else, whatever the locale: for the words of protocols and commands.
inline std::string ToLowerAscii(std::string_view text) {
  std::string lower(text);
  for (char& letter : lower) {
    if (letter >= 'A' && letter <= 'Z') letter += 'a' - 'A';
  }
  return lower;
}

}  // namespace Common
