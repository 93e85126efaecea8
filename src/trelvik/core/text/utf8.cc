#include "trelvik/core/text/utf8.h"

#include <array>
#include <bit>
#include <cstddef>
#include <optional>

namespace Common {
namespace {

constexpr char16_t kReplacementCharacter = 0xFFFD;
constexpr char16_t kHighSurrogates = 0xD800;
constexpr char16_t kLowSurrogates = 0xDC00;
constexpr int kSurrogateBits = 10;
constexpr char32_t kSurrogateMask = (1 << kSurrogateBits) - 1;
constexpr char32_t kFirstPairedCodePoint = 0x10000;
constexpr char32_t kLastCodePoint = 0x10FFFF;

constexpr unsigned kContinuationMark = 0x80;
constexpr int kContinuationBits = 6;
constexpr unsigned kContinuationMask = (1 << kContinuationBits) - 1;
constexpr size_t kLongestSequence = 4;
// By the length of the sequence.
constexpr std::array<unsigned, kLongestSequence + 1> kLeadMarks = {0, 0, 0xC0, 0xE0, 0xF0};

bool IsSurrogate(char16_t unit, char16_t range) { return (unit & ~kSurrogateMask) == range; }

size_t ShortestLength(char32_t code_point) {
  if (code_point < 0x80) return 1;
  if (code_point < 0x800) return 2;
  return code_point < kFirstPairedCodePoint ? 3 : 4;
}

char32_t TakeCodePoint(StringView& text) {
  const char16_t first = text.front();
  text.remove_prefix(1);
  if (!IsSurrogate(first, kHighSurrogates) || text.empty()) return first;
  const char16_t second = text.front();
  if (!IsSurrogate(second, kLowSurrogates)) return first;
  text.remove_prefix(1);
  return kFirstPairedCodePoint +
         ((first & kSurrogateMask) << kSurrogateBits | (second & kSurrogateMask));
}

void AppendUtf8(std::string& out, char32_t code_point) {
  const size_t length = ShortestLength(code_point);
  size_t shift = (length - 1) * kContinuationBits;
  out.push_back(static_cast<char>(kLeadMarks[length] | code_point >> shift));
  while (shift > 0) {
    shift -= kContinuationBits;
    out.push_back(static_cast<char>(kContinuationMark | (code_point >> shift & kContinuationMask)));
  }
}

void AppendUtf16(String& out, char32_t code_point) {
  if (code_point < kFirstPairedCodePoint) {
    out.push_back(static_cast<char16_t>(code_point));
    return;
  }
  const char32_t bits = code_point - kFirstPairedCodePoint;
  out.push_back(static_cast<char16_t>(kHighSurrogates | bits >> kSurrogateBits));
  out.push_back(static_cast<char16_t>(kLowSurrogates | (bits & kSurrogateMask)));
}

struct Sequence {
  char32_t Value;
  size_t Length;
};

// The sequence that `text` begins with, if it is complete; its value is not judged.
std::optional<Sequence> ReadSequence(std::string_view text) {
  const auto lead = static_cast<unsigned char>(text.front());
  const auto length = static_cast<size_t>(std::countl_one(lead));
  if (length == 0) return Sequence{lead, 1};
  if (length == 1 || length > kLongestSequence || length > text.size()) return std::nullopt;

  char32_t value = lead & ~kLeadMarks[length];
  for (const unsigned char byte : text.substr(1, length - 1)) {
    if ((byte & ~kContinuationMask) != kContinuationMark) return std::nullopt;
    value = value << kContinuationBits | (byte & kContinuationMask);
  }
  return Sequence{value, length};
}

}  // namespace

// Both directions reserve before they write: a buffer that grew would leave copies of a password
// behind, where nobody can wipe them.

std::string ConvertToUtf8(StringView text) {
  text = UpToZero(text);
  size_t size = 0;
  for (const char16_t unit : text) size += ShortestLength(unit);
  std::string out;
  out.reserve(size);
  while (!text.empty()) AppendUtf8(out, TakeCodePoint(text));
  return out;
}

bool ConvertFromUtf8(String& out, std::string_view text) {
  text = UpToZero(text);
  out.clear();
  out.reserve(text.size());
  bool well_formed = true;
  while (!text.empty()) {
    const std::optional<Sequence> sequence = ReadSequence(text);
    const bool is_code_point = sequence && sequence->Value <= kLastCodePoint;
    AppendUtf16(out, is_code_point ? sequence->Value : kReplacementCharacter);
    if (!is_code_point || sequence->Length != ShortestLength(sequence->Value)) well_formed = false;
    text.remove_prefix(sequence ? sequence->Length : 1);
  }
  return well_formed;
}

String ConvertFromUtf8(std::string_view text) {
  String out;
  static_cast<void>(ConvertFromUtf8(out, text));
  return out;
}

}  // namespace Common
