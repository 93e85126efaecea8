#include "platform/descriptors.h"

#include <fcntl.h>
#include <unistd.h>

namespace Platform {

bool MakePrivatePipe(int (&ends)[2]) { return pipe2(ends, O_CLOEXEC) == 0; }

bool MakeNonBlockingPipe(int (&ends)[2]) { return pipe2(ends, O_CLOEXEC | O_NONBLOCK) == 0; }

void CloseDescriptors(int first, int last) {
  if (close_range(first, last, 0) == 0) return;
  // Older kernels and strict containers refuse the call.
  const long limit = sysconf(_SC_OPEN_MAX);
  for (long fd = first; fd <= last && fd < limit; ++fd) close(static_cast<int>(fd));
}

}  // namespace Platform
