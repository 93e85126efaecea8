#include "trelvik/tool/descriptors.h"

#include <fcntl.h>
#include <sys/resource.h>

#include <array>
#include <cerrno>

#include "platform/unique_fd.h"

namespace Tool {
namespace {

// At most 21 were open at a time.
constexpr size_t kDescriptorsOfARun = 24;

int TryToOpen() {
  std::array<Platform::UniqueFd, kDescriptorsOfARun> probes;
  for (Platform::UniqueFd& probe : probes) {
    probe.Reset(open("/dev/null", O_RDONLY | O_CLOEXEC));
    if (!probe && (errno == EMFILE || errno == ENFILE)) return errno;
  }
  return 0;
}

}  // namespace

int SecureDescriptors() {
  rlimit limit;
  const int error = TryToOpen();
  if (error != EMFILE || getrlimit(RLIMIT_NOFILE, &limit) != 0) return error;
  limit.rlim_cur = limit.rlim_max;
  return setrlimit(RLIMIT_NOFILE, &limit) == 0 ? TryToOpen() : error;
}

}  // namespace Tool
