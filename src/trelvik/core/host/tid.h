#pragma once

#include <cstdint>

#include "platform/system_thread_id.h"

namespace LinuxEx {

// The number by which the whole system knows the calling thread.
inline uint64_t GetTid() { return Platform::SystemThreadId(); }

}  // namespace LinuxEx
