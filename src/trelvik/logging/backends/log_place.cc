#include "trelvik/logging/backends/log_place.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <filesystem>
#include <utility>

#include "platform/access_lists.h"
#include "platform/file_control.h"
#include "trelvik/logging/events/self_trace.h"

namespace Logging {
namespace {

using Platform::UniqueFd;

constexpr int kMostLinks = 40;  // As many as the host follows.
constexpr gid_t kFirstOrdinaryGroup = 1000;

bool IsOursOrRoots(uid_t user) { return user == geteuid() || IsRoots(user); }

bool MayStrangersWrite(const struct stat& folder) {
  if (!IsOursOrRoots(folder.st_uid) || (folder.st_mode & S_IWOTH) != 0) return true;
  // New folders get our own group, and may be open to it.
  const bool open_to_others =
      (folder.st_mode & S_IWGRP) != 0 && folder.st_gid != 0 && folder.st_gid != getegid();
  if (!open_to_others) return false;
  // Some hosts let a group of the system write here.
  struct stat system_logs {};
  return folder.st_gid >= kFirstOrdinaryGroup || lstat("/var/log", &system_logs) != 0 ||
         !IsSameEntry(folder, system_logs);
}

bool IsLink(const OpenFolder& folder, const std::string& name, struct stat& entry) {
  return Platform::StatEntry(folder.Descriptor(), name, entry) == 0 && S_ISLNK(entry.st_mode);
}

// The path that a link in `folder_path` leads to; empty for one that a stranger may have put there.
// Whose it is does not settle that: who may write to a folder can bring one of ours from elsewhere.
std::string TargetIfTrusted(const OpenFolder& folder, const std::string& folder_path,
                            const std::string& name, const struct stat& link) {
  struct stat holder {};
  std::string target;
  if (fstat(folder.Descriptor(), &holder) != 0 || MayStrangersWrite(holder) ||
      !IsOursOrRoots(link.st_uid) || Platform::ReadLink(folder.Descriptor(), name, target) != 0) {
    return {};
  }
  return target.starts_with('/') ? target : folder_path + '/' + target;
}

bool RemoveLink(const OpenFolder& folder, const std::string& name, const std::string& path) {
  PanicMessage("Symlink found %s", path.c_str());
  // Reporting may have opened the panic channel's file, and so have replaced this very link.
  struct stat entry {};
  if (!IsLink(folder, name, entry) || folder.Remove(name) == 0) return true;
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

std::string MakeAbsolute(const std::string& path) {
  std::error_code unreachable;
  if (path.starts_with('/')) return path;
  return std::filesystem::current_path(unreachable) / path;
}

// Splits the last component off, which may have slashes behind it.
std::string TakeLastComponent(std::string& path) {
  path.erase(path.find_last_not_of('/') + 1);
  const size_t start = path.rfind('/') + 1;
  std::string name = path.substr(start);
  path.erase(start);
  return name;
}

// The descriptor of this process that `name` in `folder` stands for, or -1.
int FindOwnDescriptor(const OpenFolder& folder, const std::string& name) {
  struct stat entries {};
  struct stat own_entries {};
  int fd = -1;
  if (fstat(folder.Descriptor(), &entries) != 0 || stat("/proc/self/fd", &own_entries) != 0 ||
      !IsSameEntry(entries, own_entries)) {
    return -1;
  }
  std::from_chars(name.data(), name.data() + name.size(), fd);
  return fd;
}

}  // namespace

OpenFolder LogPlace::FindFolder(const std::string& path) {
  std::string wanted = MakeAbsolute(path);
  if (OpenFolder direct = OpenFolder::OpenWithoutLinks(wanted)) return direct;
  for (int links = 0; links < kMostLinks; ++links) {
    std::string holder_path = wanted;
    const std::string name = TakeLastComponent(holder_path);
    const OpenFolder holder = OpenFolder::Open(holder_path);
    if (!holder || name.empty()) return OpenFolder::Open(holder_path);
    OpenFolder folder = holder.OpenChild(name);
    if (folder || errno != ENOTDIR) return folder;
    struct stat entry {};
    if (!IsLink(holder, name, entry)) {
      errno = ENOTDIR;
      return {};
    }
    if (Platform::IsHostLink(holder.Descriptor(), name)) return OpenFolder::Open(wanted);
    std::string target = TargetIfTrusted(holder, holder_path, name, entry);
    if (target.empty()) return ReplaceByFolder(holder, name, wanted);
    wanted = std::move(target);
  }
  errno = ELOOP;
  return {};
}

LogPlace LogPlace::Find(const std::string& path) {
  std::string wanted = MakeAbsolute(path);
  for (int links = 0; links < kMostLinks; ++links) {
    std::string folder_path = wanted;
    std::string name = TakeLastComponent(folder_path);
    OpenFolder folder = FindFolder(folder_path);
    if (!folder) return {};
    struct stat entry {};
    if (!IsLink(folder, name, entry)) return {std::move(folder), std::move(name), false};
    if (Platform::IsHostLink(folder.Descriptor(), name)) {
      return {std::move(folder), std::move(name), true};
    }
    std::string target = TargetIfTrusted(folder, folder_path, name, entry);
    if (target.empty()) {
      if (!RemoveLink(folder, name, wanted)) return {};
      return {std::move(folder), std::move(name), false};
    }
    wanted = std::move(target);
  }
  errno = ELOOP;
  return {};
}

UniqueFd LogPlace::Open(int flags, mode_t mode) const {
  Platform::IgnoreFileSizeSignal();
  // Without O_NONBLOCK, a named pipe in the file's place could block its writer for ever.
  flags |= O_CLOEXEC | O_NONBLOCK | O_NOCTTY;
  if (!IsDescriptor()) {
    return UniqueFd(openat(folder_->Descriptor(), name_.c_str(), flags | O_NOFOLLOW, mode));
  }
  // A copy shares the position in a file, so that neither writer overwrites the other's text.
  const int own = FindOwnDescriptor(*folder_, name_);
  return UniqueFd(own >= 0 ? fcntl(own, F_DUPFD_CLOEXEC, 0)
                           : openat(folder_->Descriptor(), name_.c_str(), flags & ~O_CREAT));
}

UniqueFd LogPlace::MakeLike(int model, int flags) const {
  UniqueFd file = Open(flags | O_CREAT | O_EXCL, S_IRUSR | S_IWUSR);
  if (file) Platform::ShareLike(file.Get(), model);
  return file;
}

bool LogPlace::Holds(int fd) const {
  struct stat named {};
  struct stat opened {};
  return IsDescriptor() || (Platform::StatEntry(folder_->Descriptor(), name_, named) == 0 &&
                            fstat(fd, &opened) == 0 && IsSameEntry(named, opened));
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
