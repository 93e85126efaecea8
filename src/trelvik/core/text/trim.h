#pragma once

#include <string>
#include <string_view>

#include "trelvik/core/text/string.h"

// White space here is ASCII only: blank, tab, line feed, vertical tab, form feed, carriage return.

namespace Core {

// A copy without the white space at either end.
Common::String Trim(Common::StringView text);
std::string Trim(std::string_view text);

// The part of `text` inside the blanks at either end; other white space stays.
Common::StringView TrimBlanks(Common::StringView text);

namespace Detail {
void LeftTrim(Common::String& text);
void RightTrim(Common::String& text);
}  // namespace Detail

}  // namespace Core
