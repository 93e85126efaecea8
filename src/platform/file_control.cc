#include "platform/file_control.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <csignal>
#include <mutex>

namespace Platform {
namespace {

int Fail(int error) {
  errno = error;
  return -1;
}

int Advise(int fd, int advice) {
  const int error = posix_fadvise(fd, 0, 0, advice);
  return error == 0 ? 0 : Fail(error);
}

struct FileFlag {
  uint32_t Host;  // the same for `statx` and `ioctl`
  uint32_t Reported;
  uint32_t Accepted;
};

constexpr FileFlag kFileFlags[] = {{FS_NODUMP_FL, 0x1, 0x1},
                                   {FS_IMMUTABLE_FL, 0x20000, 0x20002},
                                   {FS_APPEND_FL, 0x40000, 0x40004}};

// Without opening the file: closing it again would end this process's record locks on it.
int ReadFlags(int fd, const char* path, uint32_t& flags) {
  struct statx status;
  if (statx(fd, path, AT_EMPTY_PATH | AT_SYMLINK_NOFOLLOW, STATX_TYPE, &status) != 0) return -1;
  const bool may_have_flags = S_ISREG(status.stx_mode) || S_ISDIR(status.stx_mode);
  if (!may_have_flags || (status.stx_attributes_mask & STATX_ATTR_NODUMP) == 0)
    return Fail(ENOTSUP);
  flags = 0;
  for (const FileFlag& flag : kFileFlags) {
    if ((status.stx_attributes & flag.Host) != 0) flags |= flag.Reported;
  }
  return 0;
}

}  // namespace

std::optional<std::string> DescriptorPath(int fd) {
  const std::string link = "/proc/self/fd/" + std::to_string(fd);
  char path[PATH_MAX];
  const ssize_t length = readlink(link.c_str(), path, sizeof path);
  if (length < 0) return std::nullopt;
  return std::string(path, length);
}

bool MayOpen(int fd, int access_mode) {
  const int rights = access_mode == O_RDWR ? R_OK | W_OK : access_mode == O_WRONLY ? W_OK : R_OK;
  return faccessat(fd, "", rights, AT_EMPTY_PATH | AT_EACCESS) == 0;
}

int PunchHole(int fd, int64_t offset, int64_t length) {
  return fallocate(fd, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, offset, length);
}

bool IsDiskFull(int fd, int64_t offset) {
  return fallocate(fd, FALLOC_FL_KEEP_SIZE, offset, 1) != 0 && (errno == ENOSPC || errno == EDQUOT);
}

int AvoidCaching(int fd) { return Advise(fd, POSIX_FADV_NOREUSE); }

ssize_t ReadCached(int fd, const iovec* buffers, int count, int64_t offset) {
  return preadv2(fd, buffers, count, offset, RWF_NOWAIT);
}

int StartWriteBack(int fd) { return sync_file_range(fd, 0, 0, SYNC_FILE_RANGE_WRITE); }

int DropCachedPages(int fd) {
  // The advice passes over pages that are changed or being written.
  constexpr unsigned kWriteAndWait =
      SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER;
  return sync_file_range(fd, 0, 0, kWriteAndWait) == 0 ? Advise(fd, POSIX_FADV_DONTNEED) : -1;
}

void IgnoreFileSizeSignal() {
  static std::once_flag once;
  std::call_once(once, [] { std::signal(SIGXFSZ, SIG_IGN); });
}

int GetBlockSize(int fd, uint32_t& size) { return ioctl(fd, FIGETBSZ, &size); }

int MapBlock(int fd, int64_t logical_block, int64_t& physical_block) {
  if (logical_block > INT_MAX) return Fail(EOVERFLOW);
  auto block = static_cast<uint32_t>(logical_block);
  if (ioctl(fd, FIBMAP, &block) != 0) return -1;
  physical_block = block;
  return 0;
}

int GetFileFlags(int fd, uint32_t& flags) { return ReadFlags(fd, "", flags); }
int GetFileFlags(const char* path, uint32_t& flags) { return ReadFlags(AT_FDCWD, path, flags); }

int SetFileFlags(int fd, uint32_t flags) {
  uint32_t host = 0;
  if (GetFileFlags(fd, host) != 0) return -1;
  if (ioctl(fd, FS_IOC_GETFLAGS, &host) != 0) return Fail(errno == ENOTTY ? ENOTSUP : errno);
  for (const FileFlag& flag : kFileFlags) {
    host = (flags & flag.Accepted) != 0 ? host | flag.Host : host & ~flag.Host;
  }
  return ioctl(fd, FS_IOC_SETFLAGS, &host);
}

int SetMode(const char* path, mode_t mode) {
  if (lchmod(path, mode) == 0) return 0;
  // The C library needs /proc for that, and without it says ENOTSUP for every entry.
  struct stat status;
  if (errno != ENOTSUP || lstat(path, &status) != 0) return -1;
  return S_ISLNK(status.st_mode) ? Fail(ENOTSUP) : chmod(path, mode);
}

timespec ModificationTime(const struct stat& status) { return status.st_mtim; }

timespec ChangeTime(const struct stat& status) { return status.st_ctim; }

int GetKnownState(int fd, FileState& state) {
  struct statx status;
  if (statx(fd, "", AT_EMPTY_PATH | AT_STATX_DONT_SYNC, STATX_SIZE | STATX_CTIME, &status) != 0) {
    return -1;
  }
  state = {status.stx_size,
           int64_t{status.stx_ctime.tv_sec} * 1'000'000'000 + status.stx_ctime.tv_nsec};
  return 0;
}

timespec AccessTime(const struct stat& status) { return status.st_atim; }

dev_t MakeDevice(uint32_t major, uint32_t minor) { return makedev(major, minor); }
uint32_t DeviceMajor(dev_t device) { return major(device); }
uint32_t DeviceMinor(dev_t device) { return minor(device); }

}  // namespace Platform
