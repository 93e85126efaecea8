#include "trelvik/core/host/strangers_file.h"

#include "platform/executable_path.h"
#include "platform/other_users.h"

namespace Common {

bool MayBeAStrangers(const struct stat& file) {
  struct stat program {};  // Root's, and closed, if that cannot be told.
  stat(Platform::ExecutablePath().c_str(), &program);
  const bool all_may_write = (file.st_mode & ~program.st_mode & S_IWOTH) != 0;
  return all_may_write || !(Platform::IsOursOrRoots(file.st_uid) || file.st_uid == program.st_uid);
}

bool LiesOpenToAll(const std::string& path) {
  struct stat folder;
  const std::string folder_path = path.substr(0, path.rfind('/') + 1) + '.';
  return stat(folder_path.c_str(), &folder) == 0 && Platform::IsOpenToAll(folder);
}

}  // namespace Common
