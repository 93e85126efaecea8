#include "trelvik/logging/vocabulary/name_template.h"

#include <unistd.h>

#include <algorithm>
#include <ctime>

#include "trelvik/logging/host/local_time.h"
#include "trelvik/logging/host/paths.h"

namespace Logging {
namespace {

struct Spelling {
  std::string_view Text;
  Placeholder Bit;
};

constexpr Spelling kSpellings[] = {{"{pid}", kPidPlaceholder},
                                   {"{pname}", kPnamePlaceholder},
                                   {kDateSpelling, kDatePlaceholder},
                                   {"{target}", kTargetPlaceholder}};

const Spelling* PlaceholderAtStart(std::string_view text) {
  const auto* found = std::ranges::find_if(
      kSpellings, [&](const Spelling& spelling) { return text.starts_with(spelling.Text); });
  return found == std::end(kSpellings) ? nullptr : found;
}

std::string Expand(Placeholder placeholder, const char* target) {
  switch (placeholder) {
    case kPidPlaceholder:
      return std::to_string(getpid());
    case kPnamePlaceholder:
      return GetProcessName();
    case kDatePlaceholder:
      return FormatLocalTime("%Y-%m-%d-%H-%M-%S", std::time(nullptr));
    default:
      return target ? target : "0";
  }
}

}  // namespace

std::string ProcessTemplate(std::string_view text, const ProcessTemplateParam& param,
                            uint32_t* unexpanded) {
  std::string result;
  uint32_t left_over = 0;
  while (!text.empty()) {
    const Spelling* placeholder = PlaceholderAtStart(text);
    if (placeholder && (param.Allowed & placeholder->Bit)) {
      result += Expand(placeholder->Bit, param.Target);
      text.remove_prefix(placeholder->Text.size());
      continue;
    }
    if (placeholder) left_over |= placeholder->Bit;
    result += text.front();
    text.remove_prefix(1);
  }
  if (unexpanded) *unexpanded = left_over;
  return result;
}

}  // namespace Logging
