// The placeholders of file names and message prefixes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace Logging {

enum Placeholder : uint32_t {
  kPidPlaceholder = 1,     // {pid}
  kPnamePlaceholder = 2,   // {pname}: the executable's name without its extension
  kDatePlaceholder = 4,    // {date}: the local time, as 2024-03-05-14-07-09
  kTargetPlaceholder = 8,  // {target}
  kAllPlaceholders = 0xF,
};

inline constexpr std::string_view kDateSpelling = "{date}";

struct ProcessTemplateParam {
  uint32_t Allowed = kAllPlaceholders;
  const char* Target = nullptr;  // Null is written as "0".
};

// Replaces the allowed placeholders. The others stay as they are, and `unexpanded` tells which.
std::string ProcessTemplate(std::string_view text, const ProcessTemplateParam& param = {},
                            uint32_t* unexpanded = nullptr);

}  // namespace Logging
