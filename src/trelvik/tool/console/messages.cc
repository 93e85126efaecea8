#include "trelvik/tool/console/messages.h"

#include "trelvik/core/text/utf8.h"
#include "trelvik/tool/console/progress_line.h"

namespace Tool {

std::array<std::string, 5> Frame(std::string_view text) {
  const std::string edge(text.size() + 4, '#');
  const std::string margin = '#' + std::string(text.size() + 2, ' ') + '#';
  return {edge, margin, "# " + std::string(text) + " #", margin, edge};
}

void PrintTroubleShoot(std::string_view text) {
  constexpr size_t kShortestHint = 5;
  if (text.size() < kShortestHint) return;
  for (const std::string& line : Frame(text)) {
    Log(LOG_TAG, Logging::kInformation, "%s", line.c_str());
  }
}

void Warn(_log_line_tag tag, Common::StringView text) {
  ProgressLine::Interrupt();
  Log(tag, Logging::kWarning, "%s", Common::ConvertToUtf8(text).c_str());
}

}  // namespace Tool
