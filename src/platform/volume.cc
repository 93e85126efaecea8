#include "platform/volume.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string_view>

#include "platform/unique_fd.h"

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

// The host writes blanks and the like as a backslash and three octal digits.
std::string Unescaped(const std::string& text) {
  std::string plain;
  for (size_t i = 0; i < text.size(); ++i) {
    const bool escaped = text[i] == '\\' && i + 3 < text.size();
    plain += escaped ? static_cast<char>(std::strtol(text.substr(i + 1, 3).c_str(), nullptr, 8))
                     : text[i];
    if (escaped) i += 3;
  }
  return plain;
}

bool LiesIn(const std::string& path, const std::string& folder) {
  return folder == "/" ||
         (path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/'));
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

uint64_t MountOf(int fd) {
  constexpr std::string_view kField = "mnt_id:";
  const UniqueFd description(
      open(("/proc/self/fdinfo/" + std::to_string(fd)).c_str(), O_RDONLY | O_CLOEXEC));
  char text[256];
  const ssize_t size = description ? read(description.Get(), text, sizeof text - 1) : 0;
  text[std::max<ssize_t>(size, 0)] = '\0';
  const char* field = std::strstr(text, kField.data());
  return field ? std::strtoull(field + kField.size(), nullptr, 10) : 0;
}

uint64_t MountOf(const std::string& path) {
  std::error_code error;
  const std::string absolute = std::filesystem::absolute(path, error).lexically_normal();
  std::ifstream mounts("/proc/self/mountinfo");
  uint64_t found = 0;
  size_t longest = 0;
  for (std::string line; std::getline(mounts, line);) {
    std::istringstream fields(line);
    uint64_t mount = 0;
    std::string parent, device, root, folder;
    fields >> mount >> parent >> device >> root >> folder;
    folder = Unescaped(folder);
    // Of several in one place, the last lies on top.
    if (folder.size() < longest || !LiesIn(absolute, folder)) continue;
    found = mount;
    longest = folder.size();
  }
  return found;
}

}  // namespace Platform
