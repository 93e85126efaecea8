#include "trelvik/core/text/numbers.h"

#include <cinttypes>
#include <cstdlib>
#include <limits>

#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/trim.h"

namespace {

constexpr uint8_t kDecimal = 10;
constexpr uint8_t kHexadecimal = 16;
constexpr size_t kLongestLenientNumber = 63;

// Takes the suffix "h" or else the prefix "0x", with any number of zeros, off the text.
bool RemoveHexMark(Common::StringView& text) {
  if (text.ends_with(u'h') || text.ends_with(u'H')) {
    text.remove_suffix(1);
    return true;
  }
  const size_t zeros = text.find_first_not_of(u'0');
  if (zeros == 0 || zeros == Common::StringView::npos) return false;
  if (text[zeros] != u'x' && text[zeros] != u'X') return false;
  text.remove_prefix(zeros + 1);
  return true;
}

uint32_t ReadLeniently(const std::string& text) {
  return static_cast<uint32_t>(std::strtoull(text.c_str(), nullptr, kDecimal));
}

}  // namespace

bool TextToNumber(uint64_t& out, Common::StringView text, uint8_t base) {
  text = Core::TrimBlanks(Common::UpToZero(text));
  if (base == kDecimal && RemoveHexMark(text)) base = kHexadecimal;
  out = 0;
  for (const char16_t unit : text) {
    const unsigned digit = Common::AsciiDigitValue(unit);
    if (digit >= base || out > (std::numeric_limits<uint64_t>::max() - digit) / base) return false;
    out = out * base + digit;
  }
  return !text.empty();
}

bool TextToNumber(uint64_t& out, std::string_view text, uint8_t base) {
  return TextToNumber(out, Common::Widen(text), base);
}

Common::String HexNumberToText(uint32_t value, uint8_t flags) {
  const bool upper_case = (flags & kHexUpperCaseMarks) != 0;
  Common::String text;
  if ((flags & (kHexPrefix | kHexSuffix)) != 0) text += u'0';
  if ((flags & kHexPrefix) != 0) text += upper_case ? u'X' : u'x';
  text += Common::PrintNumbers("%08" PRIX32, value);
  if ((flags & kHexSuffix) != 0) text += upper_case ? u'H' : u'h';
  return text;
}

namespace Common {

String ToString(double value) { return PrintNumbers("%g", value); }

String ToHexString(uint64_t value) { return PrintNumbers("0x%" PRIx64, value); }

}  // namespace Common

namespace Core {

uint32_t FromString(Common::StringView text) { return ReadLeniently(Common::Narrow(text)); }

uint32_t FromString(std::string_view text) {
  return ReadLeniently(std::string(text.substr(0, kLongestLenientNumber)));
}

uint32_t Detail::ReadNumber(Common::StringView text, size_t offset, size_t length) {
  return offset < text.size() ? FromString(Common::Narrow(text.substr(offset, length))) : 0;
}

}  // namespace Core
