#pragma once

#include <string>

#include "trelvik/core/text/string.h"

// The absolute path of the executable, in the system's bytes; empty when it cannot be found.
std::string DoGetExeFullPath();

namespace Common {

// The same path with one unit for each byte: 0x80 to 0xFF become 0xF880 to 0xF8FF. That is not a
// path the file layer can open: for one, use ConvertFromUtf8(DoGetExeFullPath()).
String GetModulePath();

}  // namespace Common
