#include "trelvik/tool/reminders.h"

#include "trelvik/core/text/format_string.h"
#include "trelvik/core/texts.h"
#include "trelvik/tool/console/messages.h"

namespace Tool {

void WarnOfLostValues(const Options& options) {
  if (options.HasStrayWord) Warn(LOG_TAG, Core::FormatString(TEXT_TOOL_STRAY_WORD));
  if (options.ProxyIgnored) Warn(LOG_TAG, Core::FormatString(TEXT_TOOL_PROXY_IGNORED));
}

void Remind(const Options& options, Common::StringView noted) {
  WarnOfLostValues(options);
  if (!noted.empty()) Warn(LOG_TAG, noted);
}

}  // namespace Tool
