#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace Logging {

// The names that an ECMAScript regular expression matches as a whole, in their order.
//
// Patterns come from other processes too, so one that could take long selects nothing, just as a
// malformed one does, and the self-trace says why: more than 255 bytes, a repeat count above 100,
// repeats that multiply into thousands, a look-ahead within a look-ahead, a back-reference.
std::vector<std::string> SelectNames(std::string_view pattern, std::vector<std::string> names);

}  // namespace Logging
