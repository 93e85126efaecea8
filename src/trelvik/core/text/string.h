#pragma once

#include <string>
#include <string_view>

namespace Common {

// Text inside the program: UTF-16 code units. Narrow text is UTF-8; see utf8.h for the border.
using String = std::u16string;
using StringView = std::u16string_view;

// Makes one unit of each byte, without decoding. For text that is ASCII by nature: file and
// function names, channel and field names, printed numbers.
inline String Widen(std::string_view bytes) {
  String wide;
  wide.reserve(bytes.size());
  for (const char byte : bytes) wide.push_back(static_cast<unsigned char>(byte));
  return wide;
}

// Keeps the low byte of each unit: the reverse of Widen.
inline std::string Narrow(StringView text) {
  std::string bytes;
  bytes.reserve(text.size());
  for (const char16_t unit : text) bytes.push_back(static_cast<char>(unit));
  return bytes;
}

// A view of a zero-terminated text of either width; a null pointer is the empty text.
template <typename Char>
constexpr std::basic_string_view<Char> ViewOrEmpty(const Char* text) {
  return text != nullptr ? text : std::basic_string_view<Char>();
}

// The part of `text` before its first zero.
template <typename Char>
constexpr std::basic_string_view<Char> UpToZero(std::basic_string_view<Char> text) {
  return text.substr(0, text.find(Char{}));
}

}  // namespace Common
