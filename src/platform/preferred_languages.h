#pragma once

#include <string>
#include <vector>

namespace Platform {

// The user's languages, the most preferred first, as tags such as "de" or "pt_BR". Empty when the
// user has chosen none.
std::vector<std::string> PreferredLanguages();

}  // namespace Platform
