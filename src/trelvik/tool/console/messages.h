#pragma once

#include <array>
#include <string>
#include <string_view>

#include "trelvik/core/text/string.h"
#include "trelvik/logging/log.h"

namespace Tool {

// The text in a box of '#' characters, line by line.
std::array<std::string, 5> Frame(std::string_view text);

// Logs a hint on what to do, framed. A text of fewer than five bytes is none.
void PrintTroubleShoot(std::string_view text);

// Logs a text of the message file as a warning, on a line of its own.
void Warn(_log_line_tag tag, Common::StringView text);

}  // namespace Tool
