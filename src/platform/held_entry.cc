#include "platform/held_entry.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>

#include "platform/file_control.h"

namespace Platform {
namespace {

// For an entry that has refused a call because it is only held. Empty after another refusal, and
// for links, which have neither times nor a mode that matter.
std::string PathUnlessLink(int entry) {
  struct stat status;
  if (errno != EBADF || fstat(entry, &status) != 0) return {};
  if (!S_ISLNK(status.st_mode)) return PathOfHeld(entry);
  errno = ENOTSUP;
  return {};
}

}  // namespace

UniqueFd HoldEntry(int folder, const std::string& name) {
  return UniqueFd(openat(folder, name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
}

UniqueFd HoldFolder(int folder, const std::string& name) {
  return UniqueFd(openat(folder, name.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

UniqueFd HoldFolderWithoutLinks(int folder, const std::string& path) {
  open_how how{};
  how.flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
  how.resolve = RESOLVE_NO_SYMLINKS;
  return UniqueFd(syscall(SYS_openat2, folder, path.c_str(), &how, sizeof how));
}

UniqueFd OpenIfFolder(UniqueFd entry) {
  if (!entry) return entry;
  UniqueFd opened(openat(entry.Get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  return opened ? std::move(opened) : std::move(entry);
}

int StatEntry(int folder, const std::string& name, struct stat& status) {
  return fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW | AT_EMPTY_PATH);
}

int ReadLink(int folder, const std::string& name, std::string& text) {
  text.resize(PATH_MAX);
  const ssize_t length = readlinkat(folder, name.c_str(), text.data(), text.size());
  text.resize(length < 0 ? 0 : length);
  return length < 0 ? -1 : 0;
}

bool IsMountPoint(int folder, const std::string& name) {
  constexpr int kItself = AT_SYMLINK_NOFOLLOW | AT_EMPTY_PATH;
  struct statx status;
  return statx(folder, name.c_str(), kItself, STATX_TYPE, &status) == 0 &&
         (status.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0;
}

int SetOwner(int entry, uid_t user, gid_t group) {
  return fchownat(entry, "", user, group, AT_EMPTY_PATH);
}

int SetTimes(int entry, const std::array<timespec, 2>& times) {
  if (futimens(entry, times.data()) == 0) return 0;
  const std::string path = PathUnlessLink(entry);
  return path.empty() ? -1 : utimensat(AT_FDCWD, path.c_str(), times.data(), 0);
}

int SetMode(int entry, mode_t mode) {
  if (fchmod(entry, mode) == 0) return 0;
  const std::string path = PathUnlessLink(entry);
  return path.empty() ? -1 : chmod(path.c_str(), mode);
}

std::string PathOfHeld(int entry) { return "/proc/self/fd/" + std::to_string(entry); }

bool HasPathsOfHeld() { return access("/proc/self/fd", F_OK) == 0; }

int LinkNameless(int file, int folder, const std::string& name) {
  return linkat(AT_FDCWD, PathOfHeld(file).c_str(), folder, name.c_str(), AT_SYMLINK_FOLLOW);
}

int RenameToNewName(int folder, const std::string& from, const std::string& to) {
  const int result = renameat2(folder, from.c_str(), folder, to.c_str(), RENAME_NOREPLACE);
  if (result == 0 || (errno != EINVAL && errno != ENOSYS)) return result;
  return renameat(folder, from.c_str(), folder, to.c_str());
}

}  // namespace Platform
