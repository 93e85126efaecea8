#pragma once

#include <cstdint>

namespace Platform {

// The number by which the whole system knows the calling thread.
uint64_t SystemThreadId();

}  // namespace Platform
