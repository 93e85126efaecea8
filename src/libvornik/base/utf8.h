// What comparing names without regard to case needs beyond ASCII, which callers handle themselves.
// The order of stored names rests on these functions, so none may ever change.
#pragma once

#include <cstddef>
#include <cstdint>

// Decodes the sequence of two to four bytes at `text`, where `available` (at least 1) may be read,
// and gives the place behind it; null for one that is cut, overlong or out of range. Surrogates
// are accepted.
const uint8_t* ar_utf8_tounicode_slow(const uint8_t* text, size_t available, uint32_t* code_point);

// The simple upper-case mapping of Unicode 8.0, ASCII included; the code point itself without one.
uint32_t ar_unicode_toupper_slow(uint32_t code_point);

// The perfect hash of the upper-case table, before it is cut to the table's size.
constexpr uint32_t phash(uint32_t hint, uint32_t code_point) {
  return (code_point >> (hint & 15)) ^ hint;
}
