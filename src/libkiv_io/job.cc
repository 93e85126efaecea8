#include "libkiv_io/job.h"

#include "libkiv_io/bug.h"
#include "libkiv_io/internal/event_loop.h"

kiv_job::~kiv_job() {
  if (callback) kiv::loop().jobs.withdraw(*this);
}

void kiv_job_init(kiv_process* process, kiv_job& job, std::function<void()> callback) {
  job.process = process;
  job.callback = std::move(callback);
}

void kiv_job_wakeup(kiv_job& job) {
  KIV_ASSERT(job.callback);
  kiv::loop().post(job);
}
