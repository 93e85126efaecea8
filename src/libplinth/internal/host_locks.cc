#include "libplinth/internal/host_locks.h"

#include <fcntl.h>
#include <sys/file.h>

#include <algorithm>
#include <cerrno>
#include <string>

#include "libplinth/internal/trace.h"
#include "platform/missing_locks.h"
#include "trelvik/core/debug/assertion.h"

namespace LinuxEx {
namespace {

// What a lock type is called in `fcntl`, in `flock` and in traces.
struct Spelling {
  short RecordType;
  int FlockOperation;
  const char* Name;
};

Spelling SpellingOf(LockType type) {
  if (type == LockType::kNone) return {F_UNLCK, LOCK_UN, "LOCK_NONE"};
  if (type == LockType::kShared) return {F_RDLCK, LOCK_SH, "LOCK_SHARED"};
  return {F_WRLCK, LOCK_EX, "LOCK_EXCLUSIVE"};
}

template <class Call>
int RetryInterrupted(Call call) {
  int result = call();
  while (result != 0 && errno == EINTR) result = call();
  return result;
}

std::string Describe(const struct flock& lock) {
  const std::string type = lock.l_type == F_RDLCK   ? "F_RDLCK"
                           : lock.l_type == F_WRLCK ? "F_WRLCK"
                                                    : "F_UNLCK";
  return "LockType " + type + ", whence SEEK_SET, start " + std::to_string(lock.l_start) +
         ", len " + std::to_string(lock.l_len);
}

void DumpFlockStruct(const struct flock& lock) {
  Trace(__func__, "calling fcntl for : %s", Describe(lock).c_str());
}

// Tells who stands in the way of `lock`.
void DumpFlockStructPid(int fd, struct flock lock) {
  if (fcntl(fd, F_GETLK, &lock) != 0) return;
  Trace(__func__, "Lock err, busy lock : %s, pid %d", Describe(lock).c_str(), lock.l_pid);
}

bool IsWholeFile(const FileRegion& region) { return region.Start == 0 && region.Len == kEndOfFile; }

}  // namespace

int PosixFileObject::SysLockOp(const FileRegion& region, LockType type, bool wait) const {
  PLINTH_TRACE_CALL(region.OwnerFd);
  struct flock lock {};
  lock.l_type = SpellingOf(type).RecordType;
  lock.l_whence = SEEK_SET;
  lock.l_start = region.Start;
  lock.l_len = region.End() == kEndOfFile ? 0 : region.Len;
  if (TracesCalls()) DumpFlockStruct(lock);

  const int command = wait ? F_SETLKW : F_SETLK;
  if (RetryInterrupted([&] { return fcntl(region.OwnerFd, command, &lock); }) == 0) return 0;
  const int error = errno;
  if (TracesCalls()) DumpFlockStructPid(region.OwnerFd, lock);
  errno = error;
  return -1;
}

void PosixFileObject::DoUnlockRegion(const FileRegion& region) const {
  PLINTH_TRACE_CALL(region.OwnerFd);
  const auto unlock_gap = [&](int64_t start, int64_t end) {
    if (start >= end) return;
    const int res = SysLockOp({start, end - start, region.OwnerFd}, LockType::kNone, false);
    SAFE_ASSERT(res == 0 || Platform::IsWithoutLocks(errno));
  };

  int64_t uncovered = region.Start;
  for (const FileRegion& other : GetOverlappedRegions(region)) {
    unlock_gap(uncovered, other.Start);
    uncovered = std::max(uncovered, other.End());
  }
  unlock_gap(uncovered, region.End());
}

int WindowsFileObjectNoRanges::SysLockOp(const FileRegion& region, LockType type, bool wait) const {
  if (IsWholeFile(region)) {
    const int operation = SpellingOf(type).FlockOperation | (wait ? 0 : LOCK_NB);
    return RetryInterrupted([&] { return flock(region.OwnerFd, operation); });
  }
  if (TracesCalls()) {
    Trace(__func__, "Lock %s not supp name='%s', fd=%d, start=%lld, len=%lld, wait=%d",
          SpellingOf(type).Name, DescriptorName(region.OwnerFd).c_str(), region.OwnerFd,
          static_cast<long long>(region.Start), static_cast<long long>(region.Len), wait);
  }
  errno = ENOTSUP;
  return -1;
}

void WindowsFileObjectNoRanges::DoUnlockRegion(const FileRegion& region) const {
  if (!IsWholeFile(region)) return;  // It was refused and never held.
  const int res = SysLockOp(region, LockType::kNone, false);
  SAFE_ASSERT(res == 0 || Platform::IsWithoutLocks(errno));
}

}  // namespace LinuxEx
