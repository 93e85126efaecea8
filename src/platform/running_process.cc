#include "platform/running_process.h"

#include <poll.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "platform/unique_fd.h"

namespace Platform {

bool IsRunning(pid_t process) {
  // A process that has ended keeps its id until its parent has asked for its status, which may be
  // never. Only the descriptor tells.
  const UniqueFd descriptor(static_cast<int>(syscall(SYS_pidfd_open, process, 0)));
  if (!descriptor) return kill(process, 0) == 0 || errno == EPERM;
  pollfd end{descriptor.Get(), POLLIN, 0};
  return poll(&end, 1, 0) == 0;
}

}  // namespace Platform
