#include "trelvik/core/text/format_string.h"

#include <optional>

#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/numbers.h"
#include "trelvik/core/text/utf8.h"

namespace Core::Detail {
namespace {

struct Placeholder {
  size_t Begin;  // at '{'
  size_t End;    // behind '}'
  uint32_t Index;
};

template <typename Char>
std::optional<Placeholder> FindPlaceholder(std::basic_string_view<Char> text) {
  for (size_t open = text.find('{'); open != text.npos; open = text.find('{', open + 1)) {
    std::string digits;
    size_t close = open + 1;
    for (; close < text.size() && Common::IsAsciiDigit(text[close]); ++close) {
      digits.push_back(static_cast<char>(text[close]));
    }
    if (!digits.empty() && text.substr(close).starts_with('}')) {
      return Placeholder{open, close + 1, FromString(digits)};
    }
  }
  return std::nullopt;
}

template <typename Char>
std::basic_string<Char> FormatStringImpl(std::basic_string_view<Char> pattern,
                                         FormatArguments arguments) {
  std::basic_string<Char> result;
  while (const std::optional<Placeholder> placeholder = FindPlaceholder(pattern)) {
    if (placeholder->Index >= arguments.size()) break;
    result += pattern.substr(0, placeholder->Begin);
    arguments.begin()[placeholder->Index].AppendTo(result);
    pattern.remove_prefix(placeholder->End);
  }
  result += pattern;
  return result;
}

}  // namespace

void FormatArgument::AppendTo(std::string& out) const {
  out.append(narrow_).append(Common::ConvertToUtf8(wide_)).append(digits_);
}

void FormatArgument::AppendTo(Common::String& out) const {
  out.append(Common::ConvertFromUtf8(narrow_)).append(wide_).append(Common::Widen(digits_));
}

std::string FormatString(std::string_view pattern, FormatArguments arguments) {
  return FormatStringImpl(pattern, arguments);
}

Common::String FormatString(Common::StringView pattern, FormatArguments arguments) {
  return FormatStringImpl(pattern, arguments);
}

}  // namespace Core::Detail
