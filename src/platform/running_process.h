#pragma once

#include <sys/types.h>

namespace Platform {

// Whether there is a process with that id, of any user, that has not ended yet.
bool IsRunning(pid_t process);

}  // namespace Platform
