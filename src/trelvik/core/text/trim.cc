#include "trelvik/core/text/trim.h"

namespace Core {
namespace {

bool IsWhiteSpace(int unit) { return unit == ' ' || (unit >= '\t' && unit <= '\r'); }

template <typename View>
View WithoutLeadingSpace(View text) {
  while (!text.empty() && IsWhiteSpace(text.front())) text.remove_prefix(1);
  return text;
}

template <typename View>
View WithoutTrailingSpace(View text) {
  while (!text.empty() && IsWhiteSpace(text.back())) text.remove_suffix(1);
  return text;
}

}  // namespace

Common::String Trim(Common::StringView text) {
  return Common::String(WithoutLeadingSpace(WithoutTrailingSpace(text)));
}

std::string Trim(std::string_view text) {
  return std::string(WithoutLeadingSpace(WithoutTrailingSpace(text)));
}

Common::StringView TrimBlanks(Common::StringView text) {
  while (text.starts_with(u' ')) text.remove_prefix(1);
  while (text.ends_with(u' ')) text.remove_suffix(1);
  return text;
}

void Detail::LeftTrim(Common::String& text) {
  text.erase(0, text.size() - WithoutLeadingSpace(Common::StringView(text)).size());
}

void Detail::RightTrim(Common::String& text) {
  text.resize(WithoutTrailingSpace(Common::StringView(text)).size());
}

}  // namespace Core
