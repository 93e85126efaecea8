#include "trelvik/core/text/base64.h"

namespace Base64 {
namespace {

constexpr std::string_view kAlphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view kSkipped = "\t\n\r ";
constexpr char kPadding = '=';
constexpr size_t kGroupLength = 4;
constexpr int kDigitBits = 6;
constexpr unsigned kDigitMask = (1 << kDigitBits) - 1;
constexpr int kByteBits = 8;

// Whether a text may end with so many digits in its last group and so much padding behind them.
bool IsCompleteEnd(size_t digits, size_t padding, bool strict) {
  if (digits == 0) return padding == 0;
  if (digits == 1) return false;
  return strict ? digits + padding == kGroupLength : digits + padding <= kGroupLength;
}

}  // namespace

std::string Encode(std::span<const uint8_t> bytes, bool pad) {
  std::string text;
  text.reserve((bytes.size() + 2) / 3 * kGroupLength);
  unsigned bits = 0;
  int bit_count = 0;
  for (const uint8_t byte : bytes) {
    bits = bits << kByteBits | byte;
    bit_count += kByteBits;
    while (bit_count >= kDigitBits) {
      bit_count -= kDigitBits;
      text += kAlphabet[bits >> bit_count & kDigitMask];
    }
  }
  if (bit_count > 0) text += kAlphabet[bits << (kDigitBits - bit_count) & kDigitMask];
  while (pad && text.size() % kGroupLength != 0) text += kPadding;
  return text;
}

std::string Encode(std::string_view bytes, bool pad) {
  return Encode(std::span(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()), pad);
}

std::optional<std::vector<uint8_t>> Decode(std::string_view text, bool strict) {
  std::vector<uint8_t> bytes;
  bytes.reserve(text.size() * kDigitBits / kByteBits);
  unsigned bits = 0;
  int bit_count = 0;
  size_t digits = 0;
  size_t padding = 0;
  for (const char character : text) {
    if (kSkipped.find(character) != std::string_view::npos) continue;
    if (character == kPadding) {
      ++padding;
      continue;
    }
    const size_t digit = kAlphabet.find(character);
    if (digit == std::string_view::npos || padding > 0) return std::nullopt;
    ++digits;
    bits = bits << kDigitBits | static_cast<unsigned>(digit);
    bit_count += kDigitBits;
    if (bit_count >= kByteBits) {
      bit_count -= kByteBits;
      bytes.push_back(static_cast<uint8_t>(bits >> bit_count));
    }
  }
  if (!IsCompleteEnd(digits % kGroupLength, padding, strict)) return std::nullopt;
  return bytes;
}

std::optional<std::vector<uint8_t>> Decode(Common::StringView text, bool strict) {
  const std::string narrow = Common::Narrow(text);
  // The low byte of a unit beyond 0xFF could pass for a digit.
  if (Common::Widen(narrow) != text) return std::nullopt;
  return Decode(narrow, strict);
}

}  // namespace Base64
