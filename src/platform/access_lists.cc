#include "platform/access_lists.h"

#include <endian.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <tuple>

#include "platform/extended_attributes.h"
#include "platform/file_control.h"
#include "platform/held_entry.h"

namespace Platform {
namespace {

constexpr int kGroupShift = 3;

int ReadStatus(const char* path, struct stat& status) { return lstat(path, &status); }
int ReadStatus(int fd, struct stat& status) { return fstat(fd, &status); }

// Asking first spares a refusal to whoever may not change the entry.
template <class Entry>
int RemoveList(Entry entry, const char* name) {
  std::string list;
  if (GetAttribute(entry, name, list) != 0) return errno == ENODATA || errno == ENOTSUP ? 0 : -1;
  if (name == std::string_view(kAccessListName)) {
    struct stat status;
    if (ReadStatus(entry, status) != 0) return -1;
    if (SetMode(entry, status.st_mode & ALLPERMS & ModeBitsWithoutList(list)) != 0) return -1;
  }
  return RemoveAttribute(entry, name);
}

template <class Entry>
int RemoveLists(Entry entry) {
  return RemoveList(entry, kAccessListName) == 0 ? RemoveList(entry, kDefaultListName) : -1;
}

// What the list gives the file's own group.
void SetGroupBits(std::string& list, mode_t bits) {
  posix_acl_xattr_entry entry;
  for (size_t at = sizeof(posix_acl_xattr_header); at + sizeof entry <= list.size();
       at += sizeof entry) {
    std::memcpy(&entry, list.data() + at, sizeof entry);
    if (le16toh(entry.e_tag) != ACL_GROUP_OBJ) continue;
    entry.e_perm = htole16(static_cast<uint16_t>(bits));
    std::memcpy(list.data() + at, &entry, sizeof entry);
  }
}

}  // namespace

uint32_t ModeBitsWithoutList(std::string_view list) {
  uint32_t group = 0;
  posix_acl_xattr_entry entry;
  for (size_t at = sizeof(posix_acl_xattr_header); at + sizeof entry <= list.size();
       at += sizeof entry) {
    std::memcpy(&entry, list.data() + at, sizeof entry);
    if (le16toh(entry.e_tag) == ACL_GROUP_OBJ) group = le16toh(entry.e_perm);
  }
  return ~uint32_t{S_IRWXG} | (group << kGroupShift);
}

int RemoveAccessLists(const char* path) { return RemoveLists(path); }
int RemoveAccessLists(int fd) { return RemoveLists(fd); }

void ShareLike(int file, int model) {
  struct stat status;
  if (fstat(model, &status) != 0 || RemoveAccessLists(file) != 0) return;
  constexpr mode_t kOthers = S_IRGRP | S_IWGRP | S_IROTH | S_IWOTH;
  mode_t mode = S_IRUSR | S_IWUSR | (status.st_mode & kOthers);
  std::string list;
  const bool has_list = GetAttribute(model, kAccessListName, list) == 0;
  if (fchown(file, -1, status.st_gid) != 0) {
    const mode_t everybodys = mode & S_IRWXO;
    SetGroupBits(list, everybodys);
    if (!has_list) mode = (mode & ~S_IRWXG) | (everybodys << kGroupShift);
  }
  if (has_list && SetAttribute(file, kAccessListName, list) != 0) mode &= ModeBitsWithoutList(list);
  SetMode(file, mode);
  // Only root can give a file away, and in a container it may not be able to change it afterwards.
  if (status.st_uid != geteuid()) std::ignore = fchown(file, status.st_uid, -1);
}

}  // namespace Platform
