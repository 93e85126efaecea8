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

int NoFlags(int fd) {
  struct stat status;
  return fstat(fd, &status) == 0 ? Fail(ENOTSUP) : -1;
}

int NoFlags(const char* path) {
  struct stat status;
  return lstat(path, &status) == 0 ? Fail(ENOTSUP) : -1;
}

}  // namespace

std::optional<std::string> DescriptorPath(int fd) {
  const std::string link = "/proc/self/fd/" + std::to_string(fd);
  char path[PATH_MAX];
  const ssize_t length = readlink(link.c_str(), path, sizeof path);
  if (length < 0) return std::nullopt;
  return std::string(path, length);
}

int PunchHole(int fd, int64_t offset, int64_t length) {
  return fallocate(fd, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, offset, length);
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

int GetFileFlags(int fd, uint32_t&) { return NoFlags(fd); }
int SetFileFlags(int fd, uint32_t) { return NoFlags(fd); }
int GetFileFlags(const char* path, uint32_t&) { return NoFlags(path); }
int SetFileFlags(const char* path, uint32_t) { return NoFlags(path); }

int SetMode(const char* path, mode_t mode) {
  if (lchmod(path, mode) == 0) return 0;
  // The C library needs /proc for that, and without it says ENOTSUP for every entry.
  struct stat status;
  if (errno != ENOTSUP || lstat(path, &status) != 0) return -1;
  return S_ISLNK(status.st_mode) ? Fail(ENOTSUP) : chmod(path, mode);
}

timespec ModificationTime(const struct stat& status) { return status.st_mtim; }
timespec StatusChangeTime(const struct stat& status) { return status.st_ctim; }
timespec AccessTime(const struct stat& status) { return status.st_atim; }

dev_t MakeDevice(uint32_t major, uint32_t minor) { return makedev(major, minor); }
uint32_t DeviceMajor(dev_t device) { return major(device); }
uint32_t DeviceMinor(dev_t device) { return minor(device); }

}  // namespace Platform
