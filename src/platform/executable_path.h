#pragma once

#include <string>

namespace Platform {

// The absolute path of the running program's file, or an empty text.
std::string ExecutablePath();

}  // namespace Platform
