#include "trelvik/core/text/letter_case.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

#include <utility>

namespace Common {
namespace {

using Mapping = icu::UnicodeString& (icu::UnicodeString::*)(const icu::Locale&);

bool MapCase(String& text, Mapping mapping) {
  if (!std::in_range<int32_t>(text.size())) return false;
  icu::UnicodeString mapped(text.data(), static_cast<int32_t>(text.size()));
  (mapped.*mapping)(icu::Locale::getRoot());
  if (mapped.isBogus()) return false;
  text.assign(std::as_const(mapped).getBuffer(), static_cast<size_t>(mapped.length()));
  return true;
}

}  // namespace

bool ConvertToUpperCase(String& text) { return MapCase(text, &icu::UnicodeString::toUpper); }

bool ConvertToLowerCase(String& text) { return MapCase(text, &icu::UnicodeString::toLower); }

String UpperCased(String text) {
  ConvertToUpperCase(text);
  return text;
}

}  // namespace Common
