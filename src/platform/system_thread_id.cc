#include "platform/system_thread_id.h"

#include <unistd.h>

namespace Platform {

uint64_t SystemThreadId() { return static_cast<uint64_t>(gettid()); }

}  // namespace Platform
