#include "platform/other_users.h"

#include <unistd.h>

#include <cerrno>
#include <random>
#include <string>

#include "platform/held_entry.h"

namespace Platform {
namespace {

// The file is never opened: some shares keep one that is removed while it is open under a new name.
bool GetsWhatRootMakes(int folder, uid_t owner) {
  errno = EACCES;
  if (geteuid() != 0) return false;
  std::random_device source;
  const std::string name = ".owner-" + std::to_string(source()) + '-' + std::to_string(source());
  if (mknodat(folder, name.c_str(), S_IFREG | S_IRUSR | S_IWUSR, 0) != 0) return false;
  struct stat made;
  const bool is_his = StatEntry(folder, name, made) == 0 && made.st_uid == owner;
  unlinkat(folder, name.c_str(), 0);
  errno = EACCES;
  return is_his;
}

}  // namespace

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

bool MayTake(int folder, const struct stat& entry, uid_t for_whom) {
  struct stat holder;
  if (fstat(folder, &holder) != 0) return false;
  return !IsOpenToAll(holder) || entry.st_uid == geteuid() || entry.st_uid == holder.st_uid ||
         entry.st_uid == for_whom || GetsWhatRootMakes(folder, entry.st_uid);
}

bool MayTake(int folder, const struct stat& entry) { return MayTake(folder, entry, geteuid()); }

}  // namespace Platform
