#include "platform/thread_priority.h"

#include <sched.h>

namespace Platform {

// Ordinary threads have a single priority here, and a raised nice value cannot be lowered again
// without privileges. That leaves the batch policy.
void SetThreadInBackground(pthread_t thread, bool background) {
  int policy = 0;
  sched_param parameter{};
  if (pthread_getschedparam(thread, &policy, &parameter) != 0) return;
  if (policy != SCHED_OTHER && policy != SCHED_BATCH) return;
  pthread_setschedparam(thread, background ? SCHED_BATCH : SCHED_OTHER, &parameter);
}

}  // namespace Platform
