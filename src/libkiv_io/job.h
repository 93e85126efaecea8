// Jobs: the way for any thread to have the event loop do something, without waiting for it. The
// callback runs outside any coroutine: it may wake and create coroutines, but not wait.
#pragma once

#include <functional>

#include "libkiv_io/list.h"
#include "platform/export.h"

struct kiv_process;

// Leaves the loop's queue when destroyed. Its fields are the runtime's.
struct TRELVIK_EXPORT kiv_job {
  ~kiv_job();

  kiv_process* process = nullptr;
  std::function<void()> callback;
  cd_list link;
};

// Binds a job that is not queued to its callback, and to the process in whose name that runs.
TRELVIK_EXPORT void kiv_job_init(kiv_process* process, kiv_job& job,
                                 std::function<void()> callback);

// Queues the job; nothing happens if it is queued already. A job woken while it runs runs again.
TRELVIK_EXPORT void kiv_job_wakeup(kiv_job& job);
