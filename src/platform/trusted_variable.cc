#include "platform/trusted_variable.h"

#include <cstdlib>

namespace Platform {

const char* TrustedVariable(const char* name) { return secure_getenv(name); }

}  // namespace Platform
