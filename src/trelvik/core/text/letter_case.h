#pragma once

#include "trelvik/core/text/string.h"

namespace Common {

// Full Unicode case mapping in place; the length may change. It is the same in every locale,
// because it serves to compare names: in Turkish, "I" is not the capital of "i". False, with the
// text unchanged, when the mapping could not be made.
bool ConvertToUpperCase(String& text);
bool ConvertToLowerCase(String& text);

// The form in which names that differ only in letter case are equal.
String UpperCased(String text);

}  // namespace Common
