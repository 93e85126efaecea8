#include "trelvik/logging/backends/log_place.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <charconv>
#include <optional>
#include <string_view>
#include <utility>

#include "platform/access_lists.h"
#include "platform/file_control.h"
#include "platform/other_users.h"
#include "platform/volume.h"
#include "trelvik/core/host/file_system_names.h"
#include "trelvik/logging/events/self_trace.h"

namespace Logging {
namespace {

using Platform::IsOursOrRoots;
using Platform::UniqueFd;

constexpr int kMostLinks = 40;  // As many as the host follows.

// As the host does it. With O_NOFOLLOW, a link in the folder's own place is ENOTDIR.
OpenFolder OpenPath(const std::string& path, int flags = 0) {
  return OpenFolder(UniqueFd(open(path.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC | flags)));
}

bool IsLink(const OpenFolder& folder, const std::string& name) {
  struct stat entry {};
  return Platform::StatEntry(folder.Descriptor(), name, entry) == 0 && S_ISLNK(entry.st_mode);
}

uid_t OwnerOf(const OpenFolder& folder) {
  struct stat status {};
  return fstat(folder.Descriptor(), &status) == 0 ? status.st_uid : static_cast<uid_t>(-1);
}

// A link in a folder. Its owner and its text are surely those of one and the same.
struct Link {
  Link(const OpenFolder& folder, const std::string& name) : FolderOwner(OwnerOf(folder)) {
    const UniqueFd link = folder.Hold(name);
    struct stat status {};
    if (!link || fstat(link.Get(), &status) != 0) return;
    Owner = status.st_uid;
    Platform::ReadLink(link.Get(), "", Text);
  }

  bool IsOurs() const { return IsOursOrRoots(Owner) && IsOursOrRoots(FolderOwner); }
  // Whether he who owns the folder, or root for him, has laid it to another one of his. He decides
  // as well where it leads while there is none, such as a disk that is not mounted.
  bool StaysWithOwner(const OpenFolder& target) const {
    return (Owner == FolderOwner || IsOursOrRoots(Owner)) &&
           (!target || OwnerOf(target) == FolderOwner);
  }
  // Where it leads from its own path.
  std::string TargetFrom(const std::string& path) const {
    return Text.starts_with('/') ? Text : path.substr(0, path.rfind('/') + 1) + Text;
  }

  uid_t FolderOwner;
  uid_t Owner = static_cast<uid_t>(-1);
  std::string Text;  // Empty if it is no link.
};

// The descriptor of ours that a link leads to, or -1: our output, or the one that the link is named
// after, as in /dev/fd.
int FindDescriptor(const OpenFolder& folder, const std::string& name) {
  struct stat target {};
  if (fstatat(folder.Descriptor(), name.c_str(), &target, 0) != 0) return -1;
  int named = -1;
  std::from_chars(name.data(), name.data() + name.size(), named);
  for (const int fd : {STDOUT_FILENO, STDERR_FILENO, named}) {
    struct stat opened {};
    if (fstat(fd, &opened) == 0 && IsSameEntry(target, opened)) return fd;
  }
  return -1;
}

// Whether the host makes the links of this folder, as in /proc/1/fd.
bool HasHostsLinks(const OpenFolder& folder) {
  const std::optional<Platform::Volume> volume = Platform::VolumeOf(folder.Descriptor());
  return volume && LinuxEx::MountedFSTypeToString(volume->Type) == std::string_view("procfs");
}

UniqueFd OpenOfOtherProcess(const OpenFolder& folder, const std::string& name) {
  // Its own folder has its user, even if nobody may look into it. Asked first: once the process has
  // ended, that is root's, and nothing can be opened.
  const bool is_trusted = IsOursOrRoots(OwnerOf(folder.OpenParent()));
  // Not for reading too: those who write a pipe would never learn that its reader is gone.
  constexpr int kFlags = O_WRONLY | O_APPEND | O_CLOEXEC | O_NONBLOCK | O_NOCTTY;
  UniqueFd file(openat(folder.Descriptor(), name.c_str(), kFlags));
  struct stat opened {};
  if (!file || is_trusted || (fstat(file.Get(), &opened) == 0 && S_ISFIFO(opened.st_mode))) {
    return file;
  }
  errno = EACCES;
  return {};
}

// As `openat`, but O_CREAT is only used where nothing is there. In a folder like /tmp the host may
// refuse it for a file with another owner (fs.protected_regular), and on a share ours have one: it
// may even refuse root the file that it has just made.
UniqueFd OpenOrMake(const OpenFolder& folder, const std::string& name, int flags, mode_t mode) {
  const auto open_with = [&](int all_flags) {
    return UniqueFd(openat(folder.Descriptor(), name.c_str(), all_flags, mode));
  };
  const int if_there = flags & ~(O_CREAT | O_EXCL);
  const bool must_be_new = flags & O_EXCL;
  if (!must_be_new) {
    UniqueFd file = open_with(if_there);
    if (file || errno != ENOENT || flags == if_there) return file;
  }
  UniqueFd file = open_with(flags | O_EXCL);
  const int refusal = errno;
  if (file || !(refusal == EACCES || (refusal == EEXIST && !must_be_new))) return file;
  file = open_with(if_there);
  if (!file) errno = refusal;
  return file;
}

// Empty where the host does not tell, as in a bare chroot.
std::string PathOf(int fd) { return Platform::DescriptorPath(fd).value_or(""); }

bool RemoveLink(const OpenFolder& folder, const std::string& name, const std::string& path) {
  PanicMessage("Symlink found %s", path.c_str());
  // Reporting may have opened the panic channel's file, and so have replaced this very link.
  if (!IsLink(folder, name) || folder.Remove(name) == 0) return true;
  PanicMessage("Cannot remove %s, %i", path.c_str(), errno);
  errno = EACCES;
  return false;
}

OpenFolder ReplaceByFolder(const OpenFolder& holder, const std::string& name,
                           const std::string& path) {
  if (!RemoveLink(holder, name, path)) return {};
  if (mkdirat(holder.Descriptor(), name.c_str(), S_IRWXU) != 0 && errno != EEXIST) {
    PanicMessage("Cannot create %s, %i", path.c_str(), errno);
    errno = EACCES;
    return {};
  }
  return holder.OpenChild(name);
}

}  // namespace

OpenFolder LogPlace::FindFolder(std::string path) {
  while (path.size() > 1 && path.ends_with('/')) path.pop_back();
  OpenFolder folder = OpenPath(path, O_NOFOLLOW);
  if (folder || errno != ENOTDIR) return folder;
  const size_t start = path.rfind('/') + 1;
  const std::string name = path.substr(start);
  const OpenFolder holder = OpenPath(path.substr(0, start) + '.');
  if (!holder) return {};
  const Link link(holder, name);
  if (link.Text.empty()) {
    errno = ENOTDIR;
    return {};
  }
  folder = OpenPath(path);
  // Behind ours may be another link, of somebody else.
  if (link.IsOurs()) return folder ? FindFolder(link.TargetFrom(path)) : std::move(folder);
  return link.StaysWithOwner(folder) ? std::move(folder) : ReplaceByFolder(holder, name, path);
}

LogPlace LogPlace::Find(std::string path) {
  for (int links = 0; links < kMostLinks; ++links) {
    const size_t start = path.rfind('/') + 1;
    std::string name = path.substr(start);
    OpenFolder folder = FindFolder(start == 0 ? "." : path.substr(0, start));
    if (!folder) return {};
    if (!IsLink(folder, name)) return {std::move(folder), std::move(name)};
    const int own = FindDescriptor(folder, name);
    if (own >= 0) return {std::move(folder), std::move(name), own};
    if (HasHostsLinks(folder)) return {std::move(folder), std::move(name), kOfOtherProcess};
    const Link link(folder, name);
    if (!link.IsOurs()) {
      if (!RemoveLink(folder, name, path)) return {};
      return {std::move(folder), std::move(name)};
    }
    path = link.TargetFrom(path);
  }
  errno = ELOOP;
  return {};
}

UniqueFd LogPlace::Open(int flags, mode_t mode) const {
  Platform::IgnoreFileSizeSignal();
  // A copy shares the position in a file, so that neither writer overwrites the other's text.
  if (descriptor_ >= 0) return UniqueFd(fcntl(descriptor_, F_DUPFD_CLOEXEC, 0));
  if (IsOfOtherProcess()) return OpenOfOtherProcess(*folder_, name_);
  // Without O_NONBLOCK, a named pipe in the file's place could block its writer for ever.
  flags |= O_CLOEXEC | O_NONBLOCK | O_NOCTTY | O_NOFOLLOW;
  UniqueFd file = OpenOrMake(*folder_, name_, flags, mode);
  struct stat entry {};
  if (!file || (flags & O_ACCMODE) == O_RDONLY) return file;
  if (fstat(file.Get(), &entry) == 0 && Platform::MayTake(folder_->Descriptor(), entry)) {
    return file;
  }
  errno = EACCES;
  return {};
}

UniqueFd LogPlace::MakeLike(int model, int flags) const {
  UniqueFd file = Open(flags | O_CREAT | O_EXCL, S_IRUSR | S_IWUSR);
  if (file) Platform::ShareLike(file.Get(), model);
  return file;
}

bool LogPlace::Holds(int fd) const {
  if (IsDescriptor()) return true;
  struct stat named {};
  struct stat opened {};
  if (Platform::StatEntry(folder_->Descriptor(), name_, named) == 0) {
    return fstat(fd, &opened) == 0 && IsSameEntry(named, opened);
  }
  // We may no longer search the folder, but the host still tells what the open file is called.
  return errno == EACCES && PathOf(fd) == PathOf(folder_->Descriptor()) + '/' + name_;
}

void LogPlace::NoteFolder() { noted_folder_ = PathOf(folder_->Descriptor()); }

bool LogPlace::HoldsAt(const std::string& path, int fd) const {
  if (!Holds(fd)) return false;
  // Of a path from above a new root, the host leaves out the beginning.
  if (IsDescriptor() || (noted_folder_ + '/' + name_).ends_with(PathOf(fd))) return true;
  const LogPlace place = Find(path);
  return place && place.Holds(fd);
}

LogPlace LogPlace::Beside(const std::string& suffix) const {
  LogPlace place = *this;
  place.name_ += suffix;
  return place;
}

int LogPlace::Remove() const { return folder_->Remove(name_); }

int LogPlace::MoveTo(const LogPlace& target) const {
  return renameat(folder_->Descriptor(), name_.c_str(), target.folder_->Descriptor(),
                  target.name_.c_str());
}

int LogPlace::LinkTo(const LogPlace& target) const {
  return linkat(folder_->Descriptor(), name_.c_str(), target.folder_->Descriptor(),
                target.name_.c_str(), 0);
}

}  // namespace Logging
