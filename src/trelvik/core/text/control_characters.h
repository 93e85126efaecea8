#pragma once

#include <string>
#include <string_view>

namespace Common {

// UTF-8 text from a stranger, made fit for a terminal and a log: each control character becomes a
// '?', also those of U+0080 to U+009F, unless it is among `kept`.
std::string ReplaceControlCharacters(std::string_view text, std::string_view kept = {});

}  // namespace Common
