#pragma once

#include "trelvik/core/text/string.h"

// The ways in which Fdisk::FormatMessage can show an argument.

namespace Fdisk {

inline constexpr Common::StringView FORMAT_SIMPLE = u"simple";
inline constexpr Common::StringView FORMAT_CHOICE = u"choice";
inline constexpr Common::StringView FORMAT_BYTESIZE = u"bytesize";
inline constexpr Common::StringView FORMAT_CURRENCY = u"currency";

// The argument itself.
Common::String SubformatSimple(Common::StringView argument, Common::StringView parameters);

// The text of the first option that fits the number, as in "0#no files|1#one file|1<many files".
// An option is a limit, operators and a text: '#' and '≤' fit a number equal to the limit, '<' one
// above it, '>' one below it. A missing limit is the greatest number, so ">other" takes the rest.
// What stands between two U+F800 has no special meaning.
Common::String SubformatChoice(Common::StringView argument, Common::StringView parameters);

// A count of bytes in the largest unit that fits, cut to `parameters` fraction digits.
Common::String SubformatBytesize(Common::StringView argument, Common::StringView parameters);

// The argument cut to `parameters` digits after the locale's decimal point, if that is 1 or more.
Common::String SubformatCurrency(Common::StringView argument, Common::StringView parameters);

}  // namespace Fdisk
