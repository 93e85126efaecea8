#include "trelvik/file/posix/made_folders.h"

#include <unistd.h>

#include <map>
#include <mutex>

#include "trelvik/core/threads/per_process.h"

namespace {

struct MadeFolders {
  std::mutex Mutex;
  std::map<std::string, Platform::EntryIdentity> ByPath;
};

constinit Common::PerProcess<MadeFolders> made_folders;

}  // namespace

void RememberMadeFolder(const std::string& path, const OpenFolder& holder,
                        const std::string& name) {
  if (geteuid() != 0) return;
  struct stat status;
  if (fstat(holder.Descriptor(), &status) != 0 || !OthersMayChange(status)) return;
  // Another may have taken its place already. Root gives an empty folder of its own away anyway.
  const OpenFolder made = holder.OpenChild(name);
  if (!made || fstat(made.Descriptor(), &status) != 0 || !IsRoots(status.st_uid)) return;
  const auto identity = Platform::IdentityOf(made.Descriptor());
  if (!identity || !made.IsEmpty()) return;
  MadeFolders& folders = made_folders.Get();
  const std::lock_guard lock(folders.Mutex);
  folders.ByPath[path] = *identity;
}

bool TakeMadeFolder(const std::string& path, int folder) {
  const auto identity = Platform::IdentityOf(folder);
  if (!identity) return false;
  MadeFolders& folders = made_folders.Get();
  const std::lock_guard lock(folders.Mutex);
  const auto made = folders.ByPath.find(path);
  if (made == folders.ByPath.end() || made->second != *identity) return false;
  folders.ByPath.erase(made);
  return true;
}
