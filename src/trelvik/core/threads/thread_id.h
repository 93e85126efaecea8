#pragma once

#include <pthread.h>

#include <bit>
#include <cstdint>

namespace Common {

// A thread's POSIX handle as a number. 0 is no thread.
using ThreadId = uint64_t;

inline ThreadId GetCurrentThreadId() { return std::bit_cast<ThreadId>(pthread_self()); }

}  // namespace Common
