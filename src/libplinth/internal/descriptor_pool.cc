#include "libplinth/internal/descriptor_pool.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>

#include "libplinth/file_lock.h"
#include "libplinth/internal/host_locks.h"
#include "libplinth/internal/trace.h"
#include "platform/volume.h"

namespace LinuxEx {
namespace {

constexpr int kShareLocks = kOpenSharedLock | kOpenExclusiveLock;
// The status flags that an open descriptor can be given.
constexpr int kStatusFlags = O_APPEND | O_NONBLOCK | O_NOATIME | O_DIRECT;
// Those, and what concerns only the opening. O_CREAT means nothing for a file that is there.
constexpr int kRenewableFlags =
    O_CREAT | O_TRUNC | O_CLOEXEC | O_NOFOLLOW | O_NOCTTY | kStatusFlags | kShareLocks;

int KindOf(int flags) { return flags & ~kRenewableFlags; }

// Makes a parked descriptor look as if it had just been opened with `flags`.
bool Refresh(int fd, int flags) {
  return (lseek(fd, 0, SEEK_SET) == 0 || errno == ESPIPE) &&
         fcntl(fd, F_SETFL, flags & kStatusFlags) == 0 &&
         fcntl(fd, F_SETFD, (flags & O_CLOEXEC) != 0 ? FD_CLOEXEC : 0) == 0;
}

bool TakeShareLock(int fd, int flags) {
  if ((flags & kShareLocks) == 0) return true;
  return flock(fd, ((flags & kOpenExclusiveLock) != 0 ? LOCK_EX : LOCK_SH) | LOCK_NB) == 0;
}

// Like O_TRUNC, this leaves devices and FIFOs alone.
bool Truncate(int fd, int flags) {
  if ((flags & O_TRUNC) == 0 || (flags & O_ACCMODE) == O_RDONLY) return true;
  struct stat status;
  return fstat(fd, &status) == 0 && (!S_ISREG(status.st_mode) || ftruncate(fd, 0) == 0);
}

std::unique_ptr<FileObject> MakeFileObject(bool is_smb) {
  if (is_smb) return std::make_unique<WindowsFileObjectNoRanges>();
  return std::make_unique<PosixFileObject>();
}

}  // namespace

DescriptorPool& DescriptorPool::Instance() {
  static DescriptorPool* pool;
  static std::once_flag once;
  std::call_once(once, [] {
    pool = new DescriptorPool;
    pthread_atfork([] { pool->mutex_.lock(); }, [] { pool->mutex_.unlock(); },
                   [] {
                     pool->is_inherited_ = true;
                     pool->mutex_.unlock();
                   });
  });
  if (pool->is_inherited_) pool->LeaveLocksToParent();
  return *pool;
}

// The parent's other threads are gone in the middle of whatever they did with a file, so its object
// can be neither used nor destroyed. What was parked stays open, for the parent goes on using it.
void DescriptorPool::LeaveLocksToParent() {
  const std::lock_guard lock(mutex_);
  if (!is_inherited_) return;
  for (auto& [id, file] : files_) {
    static_cast<void>(file.Object.release());
    file.Object = MakeFileObject(file.IsSmb);
    file.RefCount = 0;
  }
  for (auto& [fd, descriptor] : descriptors_) {
    descriptor.Kind = FileObject::kInherited;
    descriptor.HasShareLock = false;
    ++descriptor.File->second.RefCount;
  }
  std::erase_if(files_, [](const auto& file) { return file.second.RefCount == 0; });
  is_inherited_ = false;
}

int DescriptorPool::GetDescriptor(const char* path, int flags, int mode) {
  const int spare = ReuseSpare(path, flags);
  const int fd = spare >= 0 ? spare : OpenFresh(path, flags, mode);
  if (fd < 0) return -1;
  if ((spare < 0 || Refresh(fd, flags)) && TakeShareLock(fd, flags) && Truncate(fd, flags)) {
    return fd;
  }

  // A plain close would end the record locks that other descriptors hold on the file.
  const int error = errno;
  PLINTH_FAIL(fd, error);
  ReleaseDescriptor(fd);
  errno = error;
  return -1;
}

int DescriptorPool::ReleaseDescriptor(int fd) {
  std::unique_lock lock(mutex_);
  const auto entry = descriptors_.extract(fd);
  lock.unlock();
  if (!entry) return PLINTH_FAIL(fd, EBADF);

  const Descriptor& descriptor = entry.mapped();
  descriptor.File->second.Object->ReleaseDescriptor(fd, descriptor.Kind, descriptor.HasShareLock);
  Drop(descriptor.File);
  return 0;
}

int DescriptorPool::DoLockOp(const FileRegion& region, LockType type, bool wait) {
  PLINTH_TRACE_CALL(region.OwnerFd);
  FileObject* file = GetFileObject(region.OwnerFd);
  if (!file) return PLINTH_FAIL(region.OwnerFd, EBADF);
  return type == LockType::kNone ? file->UnlockRegion(region)
                                 : file->LockRegion(region, type, wait);
}

int DescriptorPool::ReuseSpare(const char* path, int flags) {
  struct stat status;
  const int follow = (flags & O_NOFOLLOW) != 0 ? AT_SYMLINK_NOFOLLOW : 0;
  if ((flags & (O_EXCL | O_PATH)) != 0 || fstatat(AT_FDCWD, path, &status, follow) != 0) return -1;
  const auto volume = Platform::VolumeOf(path).value_or(Platform::Volume{});

  std::unique_lock lock(mutex_);
  const auto file = files_.find({volume.Id, status.st_dev, status.st_ino});
  if (file == files_.end()) return -1;
  ++file->second.RefCount;
  lock.unlock();
  const int fd = file->second.Object->TakeSpare(KindOf(flags));
  if (fd < 0) {
    Drop(file);
    return -1;
  }
  lock.lock();
  descriptors_[fd] = {KindOf(flags), (flags & kShareLocks) != 0, file};
  return fd;
}

int DescriptorPool::OpenFresh(const char* path, int flags, int mode) {
  const int fd = open(path, flags & ~(kShareLocks | O_TRUNC), mode);
  if (fd < 0) return -1;
  struct stat status;
  if (fstat(fd, &status) != 0) {
    const int error = errno;
    close(fd);
    return PLINTH_FAIL(fd, error);
  }
  const auto volume = Platform::VolumeOf(fd).value_or(Platform::Volume{});

  const std::lock_guard lock(mutex_);
  const auto file = files_.try_emplace({volume.Id, status.st_dev, status.st_ino}).first;
  if (!file->second.Object) {
    file->second.Object = MakeFileObject(volume.IsSmb);
    file->second.IsSmb = volume.IsSmb;
  }
  ++file->second.RefCount;
  descriptors_[fd] = {KindOf(flags), (flags & kShareLocks) != 0, file};
  return fd;
}

void DescriptorPool::Drop(FileMap::iterator file) {
  const std::lock_guard lock(mutex_);
  // The last descriptor took the last region with it, so nothing is parked any more.
  if (--file->second.RefCount == 0) files_.erase(file);
}

FileObject* DescriptorPool::GetFileObject(int fd) {
  const std::lock_guard lock(mutex_);
  PLINTH_TRACE_CALL(fd);
  const auto entry = descriptors_.find(fd);
  return entry == descriptors_.end() ? nullptr : entry->second.File->second.Object.get();
}

}  // namespace LinuxEx
