#include "platform/largest_file_size.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>

namespace Platform {

uint64_t LargestFileSize(int fd) {
  rlimit limit;
  uint64_t size = INT64_MAX;
  if (getrlimit(RLIMIT_FSIZE, &limit) == 0) size = std::min<uint64_t>(size, limit.rlim_cur);
  // There is no call that tells the file system's limit, but it lets nobody seek beyond it.
  const auto allows = [fd](uint64_t offset) {
    return lseek(fd, static_cast<off_t>(offset), SEEK_SET) >= 0;
  };
  if (allows(size)) return size;
  uint64_t allowed = 0;
  while (size - allowed > 1) {
    const uint64_t middle = allowed + (size - allowed) / 2;
    (allows(middle) ? allowed : size) = middle;
  }
  return allowed;
}

}  // namespace Platform
