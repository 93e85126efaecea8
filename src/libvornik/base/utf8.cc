#include "libvornik/base/utf8.h"

#include <bit>
#include <iterator>

#include "libkiv_io/bug.h"
#include "libvornik/base/upper_case_table.h"

const uint8_t* ar_utf8_tounicode_slow(const uint8_t* text, size_t available, uint32_t* code_point) {
  KIV_ASSERT(available != 0);
  constexpr uint32_t kLeastOfLength[] = {0, 0, 0x80, 0x800, 0x10000};
  const auto length = static_cast<size_t>(std::countl_one(text[0]));
  if (length < 2 || length > 4 || length > available) return nullptr;

  uint32_t value = text[0] & (0x7F >> length);
  for (size_t i = 1; i < length; ++i) {
    if ((text[i] & 0xC0) != 0x80) return nullptr;
    value = value << 6 | (text[i] & 0x3F);
  }
  if (value < kLeastOfLength[length] || value > 0x10FFFF) return nullptr;
  *code_point = value;
  return text + length;
}

uint32_t ar_unicode_toupper_slow(uint32_t code_point) {
  constexpr size_t kSlots = std::size(kUpperCasePairs);
  const uint32_t slot = phash(kUpperCaseHints[code_point % kSlots], code_point) % kSlots;
  const auto& [lower, upper] = kUpperCasePairs[slot];
  return lower == code_point ? upper : code_point;
}
