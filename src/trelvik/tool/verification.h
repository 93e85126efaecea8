#pragma once

#include "trelvik/tool/options.h"
#include "trelvik/tool/time_limits.h"

namespace Tool {

// Says which values on the command line are not used, and why. That the direct way is tested in
// place of a proxy would else be missed: Verify says it again at its end.
void WarnOfLostValues(const Options& options);

// The checks in their order: login, the account's servers, the client certificate, the storage.
// The first failure is thrown. Logging and the storage runtime are running.
void Verify(const Options& options, const TimeLimits& limits);

}  // namespace Tool
