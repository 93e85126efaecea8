#include "platform/trusted_folder.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

namespace Platform {
namespace {

constexpr int kMostLinks = 40;  // as the host itself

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
  const UniqueFd link = HoldEntry(folder, name);
  struct stat status;
  if (!link || fstat(link.Get(), &status) != 0) return {};
  if (!S_ISLNK(status.st_mode)) return Refuse(ENOTDIR);
  if (++links > kMostLinks) return Refuse(ELOOP);
  if (geteuid() == 0 && !IsRoots(status.st_uid)) return Refuse(EACCES);
  if (MayBeTrap(folder, status)) return Refuse(EACCES);
  if (UniqueFd behind = HoldFolderOfHostLink(folder, name)) return behind;
  std::string target;
  if (ReadLink(link.Get(), "", target) != 0) return {};
  UniqueFd behind = Follow(HoldFolder(folder, "."), std::move(target), links);
  if (behind && geteuid() == 0 && !MayLeadRoot(folder, behind.Get())) return Refuse(EACCES);
  return behind;
}

UniqueFd Follow(UniqueFd folder, std::string path, int& links) {
  if (path.starts_with('/')) folder = HoldFolder(AT_FDCWD, "/");
  while (folder) {
    const std::string name = TakeComponent(path);
    if (name.empty()) break;
    UniqueFd next = HoldFolder(folder.Get(), name);
    if (!next && errno == ENOTDIR) next = FollowLink(folder.Get(), name, links);
    folder = std::move(next);
  }
  return folder;
}

}  // namespace

UniqueFd HoldTrustedFolder(const std::string& path) {
  if (UniqueFd direct = HoldFolderWithoutLinks(path)) return direct;
  int links = 0;
  return Follow(HoldFolder(AT_FDCWD, "."), path, links);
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

}  // namespace Platform
