#include "libplinth/internal/file_object.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "libplinth/internal/trace.h"
#include "platform/file_control.h"
#include "trelvik/core/debug/assertion.h"

namespace LinuxEx {
namespace {

void Close(int fd) {
  const int res = close(fd);
  SAFE_ASSERT(res == 0);
}

// A child between `fork` and `exec` has the descriptor too, and would keep its lock. That cannot be
// released first, because closing writes to a share what the next holder is to find there.
void CloseAndUnlock(int fd) {
  const int copy = fcntl(fd, F_DUPFD_CLOEXEC, 0);
  Close(fd);
  if (copy < 0) return;
  flock(copy, LOCK_UN);
  Close(copy);
}

}  // namespace

int FileObject::LockRegion(const FileRegion& region, LockType type, bool wait) {
  PLINTH_TRACE_CALL(region.OwnerFd);
  std::unique_lock lock(mutex_);
  if (IsCompatible(region, type)) {
    Enter(region, type);
  } else if (wait) {
    AwaitGrant(lock, region, type);
  } else {
    return PLINTH_FAIL(region.OwnerFd, EAGAIN);
  }

  LockStatus& status = regions_.at(region);
  if (status.HeldAtHost) return 0;

  // The region is in the table while we wait for other processes, so our threads queue behind it.
  if (wait) lock.unlock();
  const int result = SysLockOp(region, type, wait);
  const int error = errno;
  if (wait) lock.lock();

  if (result == 0) {
    status.HeldAtHost = true;
    return 0;
  }
  // Holders that left during the wait have kept the bytes of this region locked for us.
  if (--status.LockCount == 0) RemoveAndSignalNext(region, /*unlock_host=*/wait);
  return PLINTH_FAIL(region.OwnerFd, error);
}

int FileObject::UnlockRegion(const FileRegion& region) {
  PLINTH_TRACE_CALL(region.OwnerFd);
  const std::lock_guard lock(mutex_);
  const auto held = regions_.find(region);
  if (held == regions_.end() || !held->second.HeldAtHost) {
    return PLINTH_FAIL(region.OwnerFd, EINVAL);
  }
  if (--held->second.LockCount == 0) RemoveAndSignalNext(region, /*unlock_host=*/true);
  return 0;
}

void FileObject::ReleaseDescriptor(int fd, int kind, bool has_share_lock) {
  const std::lock_guard lock(mutex_);
  for (auto next = regions_.begin(); next != regions_.end();) {
    const FileRegion region = next++->first;
    if (region.OwnerFd == fd) RemoveAndSignalNext(region, /*unlock_host=*/true);
  }

  if (regions_.empty()) {
    CloseFds();
    PLINTH_TRACE_CALL(fd);
    has_share_lock ? CloseAndUnlock(fd) : Close(fd);
    return;
  }
  if (has_share_lock && flock(fd, LOCK_UN | LOCK_NB) != 0) PLINTH_FAIL(fd, errno);
  // To its user it is closed, so no program that is started from now on may get it.
  fcntl(fd, F_SETFD, FD_CLOEXEC);
  spares_[kind].push_back(fd);
}

int FileObject::TakeSpare(int kind) {
  const std::lock_guard lock(mutex_);
  std::deque<int>& queue = spares_[kind];
  if (queue.empty() || !Platform::MayOpen(queue.front(), kind & O_ACCMODE)) return -1;
  const int fd = queue.front();
  queue.pop_front();
  return fd;
}

std::vector<FileRegion> FileObject::GetOverlappedRegions(const FileRegion& range) const {
  // Shared regions overlap one another, so any that starts earlier may still reach into the range.
  std::vector<FileRegion> overlapping;
  for (const auto& [region, status] : regions_) {
    if (region.Start >= range.End()) break;
    if (region.End() > range.Start) overlapping.push_back(region);
  }
  return overlapping;
}

bool FileObject::IsCompatible(const FileRegion& region, LockType type) const {
  return std::ranges::all_of(GetOverlappedRegions(region), [&](const FileRegion& held) {
    return type == LockType::kShared && regions_.at(held).Type == LockType::kShared;
  });
}

void FileObject::Enter(const FileRegion& region, LockType type) {
  LockStatus& status = regions_[region];
  status.Type = type;
  ++status.LockCount;
}

void FileObject::AwaitGrant(std::unique_lock<std::mutex>& lock, const FileRegion& region,
                            LockType type) {
  LockRequest request{.Region = region, .Type = type};
  waiters_.push_back(&request);
  request.Wake.wait(lock, [&] { return request.Granted; });
}

void FileObject::RemoveAndSignalNext(const FileRegion& region, bool unlock_host) {
  regions_.erase(region);
  if (unlock_host) DoUnlockRegion(region);

  for (auto next = waiters_.begin(); next != waiters_.end();) {
    LockRequest& request = **next;
    if (!IsCompatible(request.Region, request.Type)) {
      ++next;
      continue;
    }
    Enter(request.Region, request.Type);
    request.Granted = true;
    request.Wake.notify_one();
    next = waiters_.erase(next);
  }
}

void FileObject::CloseFds() {
  for (const auto& [kind, queue] : spares_) {
    for (const int fd : queue) {
      PLINTH_TRACE_CALL(fd);
      Close(fd);
    }
  }
  spares_.clear();
}

}  // namespace LinuxEx
