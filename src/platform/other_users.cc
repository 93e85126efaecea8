#include "platform/other_users.h"

#include <unistd.h>

namespace Platform {

bool IsOursOrRoots(uid_t owner) {
  struct stat top;
  return owner == geteuid() || owner == 0 || (lstat("/", &top) == 0 && owner == top.st_uid);
}

bool OnlyWeMayChange(const struct stat& folder) {
  return (folder.st_mode & (S_IWGRP | S_IWOTH)) == 0 && IsOursOrRoots(folder.st_uid);
}

bool IsOpenToAll(const struct stat& folder) {
  constexpr mode_t kOpenToAll = S_ISVTX | S_IWOTH;
  return (folder.st_mode & kOpenToAll) == kOpenToAll;
}

bool MayFollow(const struct stat& folder, const struct stat& link, const struct stat& target) {
  return OnlyWeMayChange(folder) || IsOursOrRoots(link.st_uid) || link.st_uid == target.st_uid;
}

bool MayFollowInTree(const struct stat& folder, const struct stat& link) {
  const uid_t user = geteuid();
  return OnlyWeMayChange(folder) || (user != 0 && link.st_uid == user);
}

bool MayTake(const struct stat& folder, const struct stat& entry, uid_t for_whom) {
  return !IsOpenToAll(folder) || entry.st_uid == geteuid() || entry.st_uid == folder.st_uid ||
         entry.st_uid == for_whom;
}

bool MayTake(const struct stat& folder, const struct stat& entry) {
  return MayTake(folder, entry, geteuid());
}

}  // namespace Platform
