#pragma once

#include <string>
#include <string_view>

#include "trelvik/core/text/string.h"

// Conversion between UTF-16 and UTF-8. Both directions stop at the first zero of their input.

namespace Common {

// Cannot fail: a surrogate without its partner is written as three bytes, which ConvertFromUtf8
// reads back as the same unit.
std::string ConvertToUtf8(StringView text);

// Replaces `out` by the decoded text and tells whether the input was well-formed and in its
// shortest form. Even if not, `out` is usable: bytes that mean nothing have become U+FFFD.
[[nodiscard]] bool ConvertFromUtf8(String& out, std::string_view text);

// The same for callers that take damaged text as it comes.
String ConvertFromUtf8(std::string_view text);

}  // namespace Common

namespace Core {
using Common::ConvertToUtf8;
}  // namespace Core
