#include "libplinth/file_lock.h"

#include <cerrno>
#include <exception>

#include "libplinth/internal/descriptor_pool.h"
#include "libplinth/internal/trace.h"

namespace LinuxEx {
namespace {

constexpr int kModeBits = 0xFFFF;

// The errno that a request deserves, or 0 when it is well-formed.
int FindFault(int command, const struct flock* lock) {
  if (!lock) return EFAULT;
  if ((command != F_SETLK && command != F_SETLKW) || lock->l_whence != SEEK_SET) return ENOTSUP;
  if (lock->l_start < 0 || lock->l_start == kEndOfFile || lock->l_len < 0) return EINVAL;
  if (lock->l_len > kEndOfFile - lock->l_start) return EOVERFLOW;
  return 0;
}

LockType TypeOf(const struct flock& lock) {
  if (lock.l_type == F_RDLCK) return LockType::kShared;
  return lock.l_type == F_WRLCK ? LockType::kExclusive : LockType::kNone;
}

}  // namespace
}  // namespace LinuxEx

using LinuxEx::DescriptorPool;

int LinuxExOpen(const char* path, int flags, int mode) try {
  return DescriptorPool::Instance().GetDescriptor(path, flags, mode & LinuxEx::kModeBits);
} catch (const std::exception&) {
  errno = ENOMEM;
  return -1;
}

int LinuxExClose(int fd) try {
  PLINTH_TRACE_CALL(fd);
  return DescriptorPool::Instance().ReleaseDescriptor(fd);
} catch (const std::exception&) {
  return PLINTH_FAIL(fd, ENOMEM);
}

int LinuxExRangeLock(int fd, int command, const struct flock* lock) try {
  PLINTH_TRACE_CALL(fd);
  if (const int fault = LinuxEx::FindFault(command, lock)) return PLINTH_FAIL(fd, fault);

  const int64_t length = lock->l_len != 0 ? lock->l_len : LinuxEx::kEndOfFile - lock->l_start;
  return DescriptorPool::Instance().DoLockOp({lock->l_start, length, fd}, LinuxEx::TypeOf(*lock),
                                             command == F_SETLKW);
} catch (const std::exception&) {
  return PLINTH_FAIL(fd, ENOMEM);
}
