#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>

#include "jobs.h"

Kind KindOf(uint32_t mode) {
  switch (mode & KIV_S_IFMT) {
    case KIV_S_IFREG:
      return kFile;
    case KIV_S_IFDIR:
      return kFolder;
    case KIV_S_IFLNK:
      return kLink;
  }
  return kNotKept;
}

std::string Attributes(const kiv_stat& status) {
  char text[100];
  snprintf(text, sizeof text, "%o %ju %ju", status.mode & 07777, status.mtime_us, status.ctime_us);
  return text;
}

// Whether root could do it.
static bool GiveTo(const std::string& path, unsigned owner, unsigned group) {
  static bool is_told = false;
  if (lchown(path.c_str(), owner, group) == 0) return true;
  if (!is_told) Skip(path + ": owners can't be set here", kiv_sys_result::of_call(-1));
  is_told = true;
  return false;
}

void GiveBack(const std::string& path, Kind kind, const std::string& user_value) {
  unsigned mode = 0600, owner = 0, group = 0;
  uintmax_t mtime_us = 0;
  const int known =
      sscanf(user_value.c_str(), "%o %ju %*u %u %u", &mode, &mtime_us, &owner, &group);
  // The owner comes first, since a new one costs a file its setuid bit. Without the right owner, it
  // would run as somebody else.
  const bool is_owned = geteuid() == 0 && known == 4 && GiveTo(path, owner, group);
  if (kind == kFile && !is_owned) mode &= 0777;
  const timespec time = {time_t(mtime_us / 1'000'000), long(mtime_us % 1'000'000 * 1000)};
  const timespec times[] = {time, time};
  int changed = kind == kLink ? 0 : chmod(path.c_str(), mode);
  changed |= utimensat(AT_FDCWD, path.c_str(), times, AT_SYMLINK_NOFOLLOW);
  if (changed != 0) Skip(path, kiv_sys_result::of_call(changed));
}
