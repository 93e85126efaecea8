#include "trelvik/core/threads/thread_pool_api.h"

#include "trelvik/core/threads/thread_pool.h"

namespace {

Common::ThreadAccessor& Access(ThreadPoolHandle handle, uint32_t* error_size) {
  if (error_size != nullptr) *error_size = 0;
  return *handle;
}

}  // namespace

ThreadPoolHandle ThreadPoolCreateThread(uint32_t (*function)(void*), void* argument,
                                        Common::ThreadAccessor::Priority priority) {
  const auto task = [function, argument] { return function(argument); };
  return Common::DefaultThreadPool().GetThreadHandle(task, priority).release();
}

void ThreadPoolCloseThread(ThreadPoolHandle handle) { delete handle; }

bool ThreadPoolInfiniteWaitForThreadExit(ThreadPoolHandle handle, uint32_t* error_size) {
  Access(handle, error_size).Wait();
  return true;
}

bool ThreadPoolWaitForThreadExit(ThreadPoolHandle handle, uint32_t milliseconds,
                                 uint32_t* error_size) {
  return Access(handle, error_size).Wait(milliseconds);
}

Common::ThreadId ThreadPoolGetThreadId(ThreadPoolHandle handle, uint32_t* error_size) {
  return Access(handle, error_size).GetId();
}

Common::ThreadAccessor::Priority ThreadPoolGetPriority(ThreadPoolHandle handle,
                                                       uint32_t* error_size) {
  return Access(handle, error_size).GetPriority();
}

uint32_t ThreadPoolGetExitCode(ThreadPoolHandle handle, uint32_t* error_size) {
  return Access(handle, error_size).GetExitCode();
}

uint32_t ThreadPoolReadError(ThreadPoolHandle, void*, uint32_t) { return 0; }
