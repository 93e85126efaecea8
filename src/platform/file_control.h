#pragma once

// What the program asks of files beyond POSIX. Functions that return an int give 0, or -1 with
// errno set.

#include <sys/stat.h>
#include <sys/uio.h>

#include <cstdint>
#include <ctime>
#include <optional>
#include <string>

namespace Platform {

// The path under which `fd` was opened.
std::optional<std::string> DescriptorPath(int fd);

// Whether the effective user may now open the file of `fd` for what `access_mode` says, O_RDONLY,
// O_WRONLY or O_RDWR.
bool MayOpen(int fd, int access_mode);

// Gives the space of a range back to the file system and keeps the file's size.
int PunchHole(int fd, int64_t offset, int64_t length);

// Whether the disk is known to have no room for a byte at `offset`, behind the file's end. A block
// may then be kept for it.
bool IsDiskFull(int fd, int64_t offset);

// Asks the host not to keep the file's data in its cache. Here that is only advice.
int AvoidCaching(int fd);

// Whether two looks at an open file show the same: its size, and the time of its last change.
struct FileState {
  uint64_t size = 0;
  int64_t changed_ns = 0;

  bool operator==(const FileState&) const = default;
};
// What the host has of it in memory. It asks no server, and so never waits.
int GetKnownState(int fd, FileState& state);

// As `preadv`, but only as far as the data is in the host's cache: it never waits for the disk.
// ENOTSUP where the file system cannot promise that.
ssize_t ReadCached(int fd, const iovec* buffers, int count, int64_t offset);

// Has the disk start on what was written to the file, without waiting for the end. A failure of
// the disk is still told to the next `fsync`.
int StartWriteBack(int fd);

// Writes the file's changed pages and takes all its pages out of the host's cache.
int DropCachedPages(int fd);

// From now on a write past the process's limit for file sizes fails, and does not end the process.
void IgnoreFileSizeSignal();

// The file system's block size, and the place of one block of the file on the disk (0: none).
int GetBlockSize(int fd, uint32_t& size);
int MapBlock(int fd, int64_t logical_block, int64_t& physical_block);

// The BSD file flags; links are not followed. This host has three of them, for files and folders:
// no-dump, immutable and append-only. Only root may change immutable and append-only, so they read
// as the system's kind, and either kind sets them; other flags are passed over. ENOTSUP for other
// entries, and for a file system without flags.
int GetFileFlags(int fd, uint32_t& flags);
int GetFileFlags(const char* path, uint32_t& flags);
int SetFileFlags(int fd, uint32_t flags);

// As `lchmod`. The links of this host have no mode of their own: ENOTSUP.
int SetMode(const char* path, mode_t mode);

timespec ModificationTime(const struct stat& status);
// The time of the last change of any kind, which nobody can set.
timespec ChangeTime(const struct stat& status);
timespec AccessTime(const struct stat& status);

dev_t MakeDevice(uint32_t major, uint32_t minor);
uint32_t DeviceMajor(dev_t device);
uint32_t DeviceMinor(dev_t device);

}  // namespace Platform
