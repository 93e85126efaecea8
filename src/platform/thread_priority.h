#pragma once

#include <pthread.h>

namespace Platform {

// Tells the scheduler whether a thread should give way to others, as far as the host can do that
// and undo it again.
void SetThreadInBackground(pthread_t thread, bool background);

}  // namespace Platform
