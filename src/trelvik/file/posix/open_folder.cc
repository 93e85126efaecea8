#include "trelvik/file/posix/open_folder.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>

namespace {

using Platform::UniqueFd;

constexpr int kMostLinks = 40;  // as the host itself

struct CloseListing {
  void operator()(DIR* stream) const { closedir(stream); }
};

UniqueFd Refuse(int number) {
  errno = number;
  return {};
}

// Cuts the first component off.
std::string TakeComponent(std::string& path) {
  const size_t start = std::min(path.find_first_not_of('/'), path.size());
  const size_t end = std::min(path.find('/', start), path.size());
  std::string component = path.substr(start, end - start);
  path.erase(0, end);
  return component;
}

// Whether a link of root's in `holder` may lead root into `target`.
bool MayLeadRoot(int holder, int target) {
  struct stat around;
  struct stat behind;
  if (fstat(holder, &around) != 0 || fstat(target, &behind) != 0) return false;
  if (!OthersMayChange(around)) return true;
  return (around.st_mode & S_IWOTH) == 0 && behind.st_uid == around.st_uid;
}

UniqueFd Follow(UniqueFd folder, std::string path, int& links);

// The folder behind a link in a folder's place.
UniqueFd FollowLink(int folder, const std::string& name, int& links) {
  const UniqueFd link = Platform::HoldEntry(folder, name);
  struct stat status;
  if (!link || fstat(link.Get(), &status) != 0) return {};
  if (!S_ISLNK(status.st_mode)) return Refuse(ENOTDIR);
  if (++links > kMostLinks) return Refuse(ELOOP);
  if (geteuid() == 0 && !IsRoots(status.st_uid)) return Refuse(EACCES);
  if (MayBeTrap(folder, status)) return Refuse(EACCES);
  if (UniqueFd behind = Platform::HoldFolderOfHostLink(folder, name)) return behind;
  std::string target;
  if (Platform::ReadLink(link.Get(), "", target) != 0) return {};
  UniqueFd behind = Follow(Platform::HoldFolder(folder, "."), std::move(target), links);
  if (behind && geteuid() == 0 && !MayLeadRoot(folder, behind.Get())) return Refuse(EACCES);
  return behind;
}

UniqueFd Follow(UniqueFd folder, std::string path, int& links) {
  if (path.starts_with('/')) folder = Platform::HoldFolder(AT_FDCWD, "/");
  while (folder) {
    const std::string name = TakeComponent(path);
    if (name.empty()) break;
    UniqueFd next = Platform::HoldFolder(folder.Get(), name);
    if (!next && errno == ENOTDIR) next = FollowLink(folder.Get(), name, links);
    folder = std::move(next);
  }
  return folder;
}

}  // namespace

OpenFolder OpenFolder::Open(const std::string& path) {
  if (path.starts_with('/')) {
    if (OpenFolder direct = OpenWithoutLinks(path)) return direct;
  }
  int links = 0;
  return OpenFolder(Follow(Platform::HoldFolder(AT_FDCWD, "/"), path, links));
}

OpenFolder OpenFolder::OpenHolder(const std::string& path, std::string& name) {
  const size_t start = path.rfind('/') + 1;
  name = start == path.size() ? "." : path.substr(start);
  return Open(path.substr(0, start));
}

OpenFolder OpenFolder::OpenChild(const std::string& name) const {
  return OpenFolder(Platform::HoldFolder(Descriptor(), name));
}

int OpenFolder::List(std::vector<std::string>& names) const {
  UniqueFd readable(openat(Descriptor(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!readable) return -1;
  const std::unique_ptr<DIR, CloseListing> stream(fdopendir(readable.Get()));
  if (!stream) return -1;
  readable.Release();

  errno = 0;
  while (const dirent* entry = readdir(stream.get())) {
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") names.emplace_back(name);
  }
  return errno == 0 ? 0 : -1;
}

UniqueFd OpenFolder::Hold(const std::string& name) const {
  return Platform::HoldEntry(Descriptor(), name);
}

std::string OpenFolder::PathOf(const std::string& name) const {
  return Platform::PathOfHeld(Descriptor()) + '/' + name;
}

int OpenFolder::Rename(const std::string& from, const std::string& to) const {
  return renameat(Descriptor(), from.c_str(), Descriptor(), to.c_str());
}

int OpenFolder::Remove(const std::string& name) const {
  return unlinkat(Descriptor(), name.c_str(), 0);
}

int OpenFolder::RemoveFolder(const std::string& name) const {
  return unlinkat(Descriptor(), name.c_str(), AT_REMOVEDIR);
}

bool MayBeTrap(int folder, const struct stat& entry) {
  constexpr mode_t kSharedByAll = S_ISVTX | S_IWOTH;
  struct stat holder;
  if (fstat(folder, &holder) != 0) return true;
  return (holder.st_mode & kSharedByAll) == kSharedByAll && entry.st_uid != holder.st_uid &&
         entry.st_uid != geteuid();
}

bool OthersMayChange(const struct stat& folder) {
  if (folder.st_uid != geteuid() && !IsRoots(folder.st_uid)) return true;
  // New folders get our own group, and may be open to it.
  const bool is_own_group = folder.st_gid == 0 || folder.st_gid == getegid();
  return (folder.st_mode & (is_own_group ? S_IWOTH : S_IWGRP | S_IWOTH)) != 0;
}

bool IsRoots(uid_t user) {
  struct stat top;
  return user == 0 || (lstat("/", &top) == 0 && user == top.st_uid);
}

bool IsSameEntry(const struct stat& first, const struct stat& second) {
  return first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}
