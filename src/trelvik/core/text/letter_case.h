#pragma once

#include "trelvik/core/text/string.h"

namespace Common {

// Full Unicode case mapping under the process's default locale, in place; the length may change.
// False, with the text unchanged, when the mapping could not be made.
bool ConvertToUpperCase(String& text);
bool ConvertToLowerCase(String& text);

}  // namespace Common
