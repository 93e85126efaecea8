#pragma once

#include <concepts>
#include <initializer_list>
#include <string>
#include <string_view>

#include "trelvik/core/text/string.h"
#include "trelvik/core/text_id.h"

namespace Core {

namespace Detail {

// One argument of FormatString, which can be rendered in either width.
class FormatArgument {
 public:
  explicit FormatArgument(std::string_view text) : narrow_(text) {}
  explicit FormatArgument(Common::StringView text) : wide_(text) {}
  explicit FormatArgument(const char* text) : narrow_(Common::ViewOrEmpty(text)) {}
  explicit FormatArgument(const char16_t* text) : wide_(Common::ViewOrEmpty(text)) {}
  template <std::integral Integer>
  explicit FormatArgument(Integer number) : digits_(std::to_string(number)) {}

  void AppendTo(std::string& out) const;
  void AppendTo(Common::String& out) const;

 private:
  // At most one of the three is not empty.
  std::string_view narrow_;
  Common::StringView wide_;
  std::string digits_;
};

using FormatArguments = std::initializer_list<FormatArgument>;

std::string FormatString(std::string_view pattern, FormatArguments arguments);
Common::String FormatString(Common::StringView pattern, FormatArguments arguments);

}  // namespace Detail

// Replaces each "{N}" of the pattern by argument N, counted from 0:
//
//   FormatString("Can't connect to {0}:{1}", host, port)
//
// The result has the pattern's width. Arguments are integers and texts of either width (a null
// pointer is the empty text); what is inserted is never scanned again. Braces that form no
// placeholder stay, and from the first placeholder without an argument on, so does everything.
template <typename... Arguments>
std::string FormatString(std::string_view pattern, const Arguments&... arguments) {
  return Detail::FormatString(pattern, {Detail::FormatArgument(arguments)...});
}

template <typename... Arguments>
Common::String FormatString(Common::StringView pattern, const Arguments&... arguments) {
  return Detail::FormatString(pattern, {Detail::FormatArgument(arguments)...});
}

// The same with a text of the message file as the pattern.
template <typename... Arguments>
Common::String FormatString(TextFromMessageFile pattern, const Arguments&... arguments) {
  return FormatString(Common::ViewOrEmpty(GetTextFromMessageFile(pattern)), arguments...);
}

}  // namespace Core
