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

struct CloseListing {
  void operator()(DIR* stream) const { closedir(stream); }
};

}  // namespace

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

bool OpenFolder::IsEmpty() const {
  std::vector<std::string> names;
  return List(names) == 0 && names.empty();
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

bool IsSameEntry(const struct stat& first, const struct stat& second) {
  return first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}
