#pragma once

#include <cstdint>

#include "trelvik/core/threads/thread_accessor.h"

// The default thread pool as plain functions over a handle, for callers that keep no objects. Each
// does what the accessor's operation of the same name does; see thread_pool.h.
//
// A call with `error_size` (which may be null) stores there how many bytes of a binary error form
// ThreadPoolReadError has for the handle. This pool records no errors, so that is always 0.

using ThreadPoolHandle = Common::ThreadAccessor*;

// Null when the system gives no thread. The handle is the caller's until it is closed.
ThreadPoolHandle ThreadPoolCreateThread(uint32_t (*function)(void*), void* argument,
                                        Common::ThreadAccessor::Priority priority);
// Takes null. The task need not have ended.
void ThreadPoolCloseThread(ThreadPoolHandle handle);

bool ThreadPoolInfiniteWaitForThreadExit(ThreadPoolHandle handle, uint32_t* error_size);
bool ThreadPoolWaitForThreadExit(ThreadPoolHandle handle, uint32_t milliseconds,
                                 uint32_t* error_size);

Common::ThreadId ThreadPoolGetThreadId(ThreadPoolHandle handle, uint32_t* error_size);
Common::ThreadAccessor::Priority ThreadPoolGetPriority(ThreadPoolHandle handle,
                                                       uint32_t* error_size);
uint32_t ThreadPoolGetExitCode(ThreadPoolHandle handle, uint32_t* error_size);

// Returns the number of bytes copied.
uint32_t ThreadPoolReadError(ThreadPoolHandle handle, void* buffer, uint32_t size);
