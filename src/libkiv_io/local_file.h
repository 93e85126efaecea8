// Local files. The `kiv_sync_*` calls block: they are for plain threads and for `on_worker`. The
// `kiv_co_*` calls are the same on a worker while the coroutine waits, and are not cancellable.
#pragma once

#include <cstdint>
#include <string>

#include "libkiv_io/file.h"
#include "libkiv_io/process.h"
#include "platform/export.h"

// Open flags. They are the storage libraries' own and must never reach the host's `open`.
inline constexpr std::uint32_t KIV_O_RDONLY = 0;
inline constexpr std::uint32_t KIV_O_WRONLY = 1;
inline constexpr std::uint32_t KIV_O_RDWR = 2;
inline constexpr std::uint32_t KIV_O_ACCMODE = 3;
// A shared or exclusive lock on the whole file; KIV_TRY_AGAIN at once if another is in the way.
inline constexpr std::uint32_t KIV_O_SHLOCK = 0x10;
inline constexpr std::uint32_t KIV_O_EXLOCK = 0x20;
inline constexpr std::uint32_t KIV_O_CREAT = 0x200;
inline constexpr std::uint32_t KIV_O_TRUNC = 0x400;
inline constexpr std::uint32_t KIV_O_EXCL = 0x800;

// The type in `kiv_stat::mode`.
inline constexpr std::uint32_t KIV_S_IFMT = 0xF000;
inline constexpr std::uint32_t KIV_S_IFDIR = 0x4000;
inline constexpr std::uint32_t KIV_S_IFREG = 0x8000;
inline constexpr std::uint32_t KIV_S_IFLNK = 0xA000;

// In `kiv_stat::flags`: the storage service keeps the file as deleted.
inline constexpr std::uint32_t KIV_STAT_DELETED = 1;

struct kiv_stat {
  std::uint32_t mode = 0;  // Type and permissions.
  std::uint64_t size = 0;
  std::uint64_t allocated = 0;  // Bytes on the disk.
  std::uint32_t flags = 0;
  std::uint64_t mtime_us = 0;
  std::uint64_t ctime_us = 0;  // Of a local file's last change of any kind; nobody can set it.
  // Together these tell a local file from all others that exist. Elsewhere both are 0.
  std::uint64_t device = 0;
  std::uint64_t inode = 0;
  std::uint32_t owner = 0;  // Of a local file.
};

// Flag of `kiv_sync_stat`: describe a symbolic link, not its target.
inline constexpr std::uint32_t KIV_STAT_NOFOLLOW = 1;

// Opens files and folders; a pipe, a socket or a device is ENOTSUP and stays untouched. Unknown
// flags are EINVAL. The descriptor is not inherited by child programs.
TRELVIK_EXPORT kiv_sys_result kiv_sync_open(const std::string& path, std::uint32_t flags,
                                            std::uint32_t mode, int& descriptor);
// Gives up the lock that opening the file has taken, also for a child process that has a copy of
// the descriptor.
TRELVIK_EXPORT kiv_sys_result kiv_sync_unlock(int descriptor);
TRELVIK_EXPORT kiv_sys_result kiv_sync_stat(const std::string& path, std::uint32_t flags,
                                            kiv_stat& status);
TRELVIK_EXPORT kiv_sys_result kiv_sync_rename(const std::string& from, const std::string& to);
// EISDIR for a directory.
TRELVIK_EXPORT kiv_sys_result kiv_sync_unlink(const std::string& path);
TRELVIK_EXPORT kiv_sys_result kiv_sync_mkdir(const std::string& path, std::uint32_t mode);
TRELVIK_EXPORT kiv_sys_result kiv_sync_rmdir(const std::string& path);
// Gives a range back to the file system; it reads as zeros and the size stays.
TRELVIK_EXPORT kiv_sys_result kiv_sync_punch_hole(int descriptor, std::uint64_t offset,
                                                  std::uint64_t length);
// Makes the names in a directory durable, as far as its file system does not by itself.
TRELVIK_EXPORT kiv_sys_result kiv_sync_flush_dir(const std::string& path);
// Has the disk start on what was written, so that a later sync is short. That sync tells of any
// failure.
TRELVIK_EXPORT void kiv_sync_start_write_back(int descriptor);
// Takes the file out of the host's cache, so that the next reads come from the storage.
TRELVIK_EXPORT kiv_sys_result kiv_sync_drop_cache(int descriptor);

// For `kiv_co_filejob`. The path need not exist. Neither waits for the disk, and `none` is
// harmless.
TRELVIK_EXPORT kiv_disk kiv_disk_of(int descriptor);
TRELVIK_EXPORT kiv_disk kiv_disk_of(const std::string& path);

// A coroutine file that owns the open descriptor. Its transfers may overlap. A read of up to
// 256 KiB needs no worker as far as the host has the data in its cache.
TRELVIK_EXPORT kiv_co_file_ptr kiv_co_file_alloc_regular(int descriptor);
// Frees a file made above and hands its descriptor, still open, to the caller.
TRELVIK_EXPORT int kiv_co_file_release_fd(kiv_co_file_ptr file);

TRELVIK_EXPORT kiv_sys_result kiv_co_file_open(const std::string& path, std::uint32_t flags,
                                               std::uint32_t mode, kiv_co_file_ptr& file);
TRELVIK_EXPORT kiv_sys_result kiv_co_file_close_fd(int descriptor);
TRELVIK_EXPORT kiv_sys_result kiv_co_file_unlink(const std::string& path);
TRELVIK_EXPORT kiv_sys_result kiv_co_file_fstat(int descriptor, kiv_stat& status);
TRELVIK_EXPORT kiv_sys_result kiv_co_file_getfsize(int descriptor, std::uint64_t& size);
TRELVIK_EXPORT kiv_sys_result kiv_co_file_ftruncate(int descriptor, std::uint64_t size);

enum class kiv_lock_type { shared = 1, unlocked = 2, exclusive = 3 };
// Sets the lock that this opening of the file holds on a range, without waiting: KIV_TRY_AGAIN if
// another opening, in this program or another, is in the way.
TRELVIK_EXPORT kiv_sys_result kiv_co_file_lock(int descriptor, kiv_lock_type type,
                                               std::int64_t offset, std::int64_t length);
