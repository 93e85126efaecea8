#pragma once

#include "trelvik/tool/options.h"
#include "trelvik/tool/time_limits.h"

namespace Tool {

// The checks in their order: login, the account's servers, the client certificate, the storage.
// The first failure is thrown. Logging and the storage runtime are running.
// `blocked` becomes what NameBlockedServers says, for whoever reports a later failure.
void Verify(const Options& options, const TimeLimits& limits, Common::String& blocked);

}  // namespace Tool
