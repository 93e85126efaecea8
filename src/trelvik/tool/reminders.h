#pragma once

#include "trelvik/core/text/string.h"
#include "trelvik/tool/options.h"

// What the user must not miss, although the speed test or an error's details push it off the
// screen.
namespace Tool {

// Says which values on the command line are not used, and why: else it would be missed that the
// direct way is tested in place of a proxy.
void WarnOfLostValues(const Options& options);

// For the end of a run, however it ends: the same once more, and what Verify has noted.
void Remind(const Options& options, Common::StringView noted);

}  // namespace Tool
