#pragma once

#include "trelvik/core/text/string.h"

namespace Common {

// The variable's value; empty when it is not set, is not well-formed UTF-8, or does not count
// (platform/trusted_variable.h).
String GetEnvVariable(StringView name);

// Sets or overwrites the variable. Not while other threads may read the environment.
void SetEnvVariable(StringView name, StringView value);

}  // namespace Common
