#include "platform/volume.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <sstream>
#include <string_view>
#include <vector>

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

struct Mount {
  uint64_t Id = 0;
  std::string Folder;
};

// A machine with many containers has thousands of them, and each opened file asks.
constexpr std::chrono::seconds kMountsAreKnownFor(1);

struct MountTable {
  std::chrono::steady_clock::time_point ReadAt;
  std::vector<Mount> Mounts;
};

std::vector<Mount> ReadMounts() {
  std::vector<Mount> mounts;
  std::ifstream table("/proc/self/mountinfo");
  for (std::string line; std::getline(table, line);) {
    std::istringstream fields(line);
    std::string parent, device, root, folder;
    Mount& mount = mounts.emplace_back();
    fields >> mount.Id >> parent >> device >> root >> folder;
    mount.Folder = Unescaped(folder);
  }
  return mounts;
}

uint64_t FindMount(const std::vector<Mount>& mounts, const std::string& path) {
  uint64_t found = 0;
  size_t longest = 0;
  for (const Mount& mount : mounts) {
    // Of several in one place, the last lies on top.
    if (mount.Folder.size() < longest || !LiesIn(path, mount.Folder)) continue;
    found = mount.Id;
    longest = mount.Folder.size();
  }
  return found;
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
  // Held while another thread has forked, the lock is never free in the child.
  static std::mutex& in_use = *new std::mutex;
  static MountTable& known = *new MountTable;
  const std::unique_lock lock(in_use, std::try_to_lock);
  if (!lock) return FindMount(ReadMounts(), absolute);
  const auto now = std::chrono::steady_clock::now();
  if (known.ReadAt + kMountsAreKnownFor < now) known = {now, ReadMounts()};
  return FindMount(known.Mounts, absolute);
}

}  // namespace Platform
