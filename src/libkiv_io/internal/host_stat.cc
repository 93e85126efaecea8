#include "libkiv_io/internal/host_stat.h"

#include <sys/stat.h>

#include "platform/file_control.h"

namespace kiv {
namespace {

static_assert(S_IFMT == KIV_S_IFMT && S_IFDIR == KIV_S_IFDIR && S_IFREG == KIV_S_IFREG &&
              S_IFLNK == KIV_S_IFLNK);

constexpr std::uint64_t kStatBlockSize = 512;

std::uint64_t microseconds(const timespec& time) {
  if (time.tv_sec < 0) return 0;
  return static_cast<std::uint64_t>(time.tv_sec) * 1'000'000 + time.tv_nsec / 1000;
}

kiv_stat convert(const struct stat& host) {
  return {.mode = host.st_mode,
          .size = static_cast<std::uint64_t>(host.st_size),
          .allocated = static_cast<std::uint64_t>(host.st_blocks) * kStatBlockSize,
          .mtime_us = microseconds(Platform::ModificationTime(host)),
          .ctime_us = microseconds(Platform::ChangeTime(host)),
          .device = host.st_dev,
          .inode = host.st_ino,
          .owner = host.st_uid};
}

}  // namespace

kiv_sys_result stat_at(int directory, const char* path, int flags, kiv_stat& status) {
  struct stat host;
  if (fstatat(directory, path, &host, flags) != 0) return kiv_sys_result::failure(errno);
  status = convert(host);
  return KIV_OK;
}

kiv_sys_result stat_open_file(int descriptor, kiv_stat& status) {
  struct stat host;
  if (fstat(descriptor, &host) != 0) return kiv_sys_result::failure(errno);
  status = convert(host);
  return KIV_OK;
}

}  // namespace kiv
