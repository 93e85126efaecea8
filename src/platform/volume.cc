#include "platform/volume.h"

#include <linux/magic.h>
#include <sys/vfs.h>

#include <bit>

namespace Platform {
namespace {

Volume Describe(const struct statfs& status) {
  const auto type = static_cast<uint32_t>(status.f_type);
  return {
      .Id = std::bit_cast<uint64_t>(status.f_fsid),
      .Type = type,
      .IsSmb = type == SMB_SUPER_MAGIC || type == CIFS_SUPER_MAGIC || type == SMB2_SUPER_MAGIC,
      // Here the counts are in fragments; f_bsize is only the best size for a transfer.
      .BlockSize = status.f_frsize,
      .Blocks = static_cast<int64_t>(status.f_blocks),
      .FreeBlocks = static_cast<int64_t>(status.f_bfree),
      .AvailableBlocks = static_cast<int64_t>(status.f_bavail),
  };
}

}  // namespace

std::optional<Volume> VolumeOf(const char* path) {
  struct statfs status;
  if (statfs(path, &status) != 0) return std::nullopt;
  return Describe(status);
}

std::optional<Volume> VolumeOf(int fd) {
  struct statfs status;
  if (fstatfs(fd, &status) != 0) return std::nullopt;
  return Describe(status);
}

}  // namespace Platform
