#include "platform/access_lists.h"

#include <endian.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <cerrno>
#include <cstring>
#include <string>

#include "platform/extended_attributes.h"
#include "platform/file_control.h"

namespace Platform {
namespace {

constexpr int kGroupShift = 3;

// Asking first spares a refusal to whoever may not change the entry.
int RemoveList(const char* path, const char* name) {
  std::string list;
  if (GetAttribute(path, name, list) != 0) return errno == ENODATA || errno == ENOTSUP ? 0 : -1;
  if (name == std::string_view(kAccessListName)) {
    struct stat status;
    if (lstat(path, &status) != 0) return -1;
    if (SetMode(path, status.st_mode & ALLPERMS & ModeBitsWithoutList(list)) != 0) return -1;
  }
  return lremovexattr(path, name);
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

int RemoveAccessLists(const char* path) {
  return RemoveList(path, kAccessListName) == 0 ? RemoveList(path, kDefaultListName) : -1;
}

}  // namespace Platform
