#include "trelvik/core/markup/subformats.h"

#include <algorithm>
#include <array>
#include <clocale>
#include <cstdint>
#include <string>

#include "trelvik/core/text/numbers.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"

namespace Fdisk {
namespace {

using Common::String;
using Common::StringView;

constexpr char16_t kQuote = u'\uF800';
constexpr char16_t kLessOrEqual = u'\u2264';

// What TextToNumber makes of the text, even if it refuses it.
uint64_t LenientNumber(StringView text) {
  uint64_t number = 0;
  static_cast<void>(TextToNumber(number, text));
  return number;
}

// In a choice, no number at all counts as the greatest.
uint64_t ChoiceNumber(StringView text) { return text.empty() ? UINT64_MAX : LenientNumber(text); }

uint64_t FractionDigits(StringView parameters) {
  uint64_t digits = 0;
  return TextToNumber(digits, parameters) ? digits : 0;
}

String SetCurrency(StringView number, uint64_t digits) {
  const String point = Common::ConvertFromUtf8(std::localeconv()->decimal_point);
  const size_t at = number.find(point);
  if (at == StringView::npos) return String(number);
  return String(number.substr(0, at + point.size() + std::min<uint64_t>(digits, number.size())));
}

bool Compare(char16_t comparison, uint64_t limit, uint64_t value) {
  if (comparison == u'<') return limit < value;
  if (comparison == u'>') return limit > value;
  return limit == value;
}

// One option of a choice.
class Option {
 public:
  // Reads the option that `parameters` begins with and takes it off.
  explicit Option(StringView& parameters) {
    bool quoted = false;
    while (!parameters.empty()) {
      const char16_t unit = parameters.front();
      parameters.remove_prefix(1);
      if (unit == kQuote) {
        quoted = !quoted;
        if (state_ == kOperators) state_ = kText;
      } else if (quoted) {
        parts_[state_] += unit;
      } else if (unit == u'|' && state_ != kLimit) {
        return;
      } else if (unit != u' ' || state_ != kLimit) {
        state_ = StateFor(unit);
        parts_[state_] += unit;
      }
    }
  }

  // The option's text if it fits the value, else nothing.
  String TextFor(uint64_t value) const {
    const uint64_t limit = ChoiceNumber(parts_[kLimit]);
    for (const char16_t comparison : parts_[kOperators]) {
      if (Compare(comparison, limit, value)) return parts_[kText];
    }
    return {};
  }

 private:
  enum State { kLimit, kOperators, kText };

  State StateFor(char16_t unit) const {
    const bool is_operator = unit == u'#' || unit == u'>' || unit == kLessOrEqual;
    if (state_ == kLimit) return is_operator || unit == u'<' ? kOperators : kLimit;
    return state_ == kOperators && is_operator ? kOperators : kText;
  }

  State state_ = kLimit;
  std::array<String, 3> parts_;
};

}  // namespace

String SubformatSimple(StringView argument, StringView /*parameters*/) { return String(argument); }

String SubformatChoice(StringView argument, StringView parameters) {
  const uint64_t value = ChoiceNumber(argument);
  String result;
  while (result.empty() && !parameters.empty()) result = Option(parameters).TextFor(value);
  return result;
}

String SubformatBytesize(StringView argument, StringView parameters) {
  constexpr std::array kUnits = {TEXT_FDISK_MARKUP_BYTES, TEXT_FDISK_MARKUP_KBYTES,
                                 TEXT_FDISK_MARKUP_MBYTES, TEXT_FDISK_MARKUP_GBYTES,
                                 TEXT_FDISK_MARKUP_TBYTES};
  constexpr double kStep = 1024;
  auto size = static_cast<double>(LenientNumber(argument));
  size_t unit = 0;
  for (; size >= kStep && unit + 1 < kUnits.size(); ++unit) size /= kStep;

  const uint64_t digits = FractionDigits(parameters);
  const String number = unit == 0 || digits == 0
                            ? Common::ToString(static_cast<uint64_t>(size))
                            : SetCurrency(Common::ConvertFromUtf8(std::to_string(size)), digits);
  return number + u' ' + String(Common::ViewOrEmpty(GetTextFromMessageFile(kUnits[unit])));
}

String SubformatCurrency(StringView argument, StringView parameters) {
  const uint64_t digits = FractionDigits(parameters);
  return digits > 0 ? SetCurrency(argument, digits) : String(argument);
}

}  // namespace Fdisk
