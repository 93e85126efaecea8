#pragma once

#include "trelvik/tool/options.h"
#include "trelvik/tool/time_limits.h"

namespace Tool {

// The checks in their order: login, the account's servers, the client certificate, the storage.
// The first failure is thrown. Logging and the storage runtime are running. The token of `options`
// is wiped once it has been used.
// `reminder` becomes what the report of a failure is to say once more: until the login what is
// wrong with the typed password, then which servers are blocked.
void Verify(Options& options, const TimeLimits& limits, Common::String& reminder);

}  // namespace Tool
