#include "trelvik/file/posix/open_folder.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>

#include "platform/other_users.h"

namespace {

using Platform::UniqueFd;

constexpr int kHoldFolder = O_PATH | O_DIRECTORY | O_CLOEXEC;

struct CloseListing {
  void operator()(DIR* stream) const { closedir(stream); }
};

}  // namespace

OpenFolder OpenFolder::Open(const std::string& path, std::string* refused) {
  // With a "/" at its end, a link would be followed unseen.
  const std::string entry = path.substr(0, path.find_last_not_of('/') + 1);
  if (entry.empty()) return OpenFolder(Platform::HoldFolder(AT_FDCWD, path));
  OpenFolder direct(Platform::HoldFolder(AT_FDCWD, entry));
  if (direct || errno != ENOTDIR) return direct;

  struct stat around;
  struct stat link;
  struct stat target;
  const std::string holder = entry.substr(0, entry.rfind('/') + 1) + '.';
  const bool is_open_to_all = stat(holder.c_str(), &around) == 0 && Platform::IsOpenToAll(around);
  OpenFolder behind(UniqueFd(open(entry.c_str(), kHoldFolder)));
  if (!is_open_to_all || (!behind && errno != EACCES)) return behind;
  if (behind && lstat(entry.c_str(), &link) == 0 && fstat(behind.Descriptor(), &target) == 0 &&
      Platform::MayFollow(around, link, target)) {
    return behind;
  }
  if (refused) *refused = entry;
  errno = EACCES;
  return {};
}

OpenFolder OpenFolder::OpenBelow(const std::string& path, std::string* refused) const {
  OpenFolder folder(Platform::HoldFolderWithoutLinks(Descriptor(), path));
  if (folder) return folder;
  folder = OpenChild(".");
  for (size_t start = 0; folder && start < path.size();) {
    const size_t end = std::min(path.find('/', start), path.size());
    const std::string name = path.substr(start, end - start);
    OpenFolder next = folder.OpenChild(name);
    bool is_refused = false;
    if (!next && errno == ENOTDIR) next = folder.OpenBehind(name, is_refused);
    if (is_refused && refused) *refused = path.substr(0, end);
    folder = std::move(next);
    start = end + 1;
  }
  return folder;
}

OpenFolder OpenFolder::OpenBehind(const std::string& name, bool& is_refused) const {
  const UniqueFd link = Hold(name);
  struct stat around;
  struct stat status;
  std::string target;
  if (!link || fstat(link.Get(), &status) != 0 || fstat(Descriptor(), &around) != 0) return {};
  if (!S_ISLNK(status.st_mode)) {
    errno = ENOTDIR;
    return {};
  }
  is_refused = !Platform::MayFollowInTree(around, status);
  if (is_refused) errno = EACCES;
  if (is_refused || Platform::ReadLink(link.Get(), "", target) != 0) return {};
  return OpenFolder(UniqueFd(openat(Descriptor(), target.c_str(), kHoldFolder)));
}

OpenFolder OpenFolder::OpenChild(const std::string& name) const {
  return OpenFolder(Platform::HoldFolder(Descriptor(), name));
}

DIR* OpenFolder::OpenListing() const {
  constexpr int kRead = O_RDONLY | O_DIRECTORY | O_CLOEXEC;
  UniqueFd readable(openat(Descriptor(), ".", kRead));
  // Whoever may read the folder, but not search it, finds no "." there.
  if (!readable && errno == EACCES) {
    readable = UniqueFd(open(Platform::PathOfHeld(Descriptor()).c_str(), kRead));
  }
  DIR* stream = readable ? fdopendir(readable.Get()) : nullptr;
  if (stream) readable.Release();
  return stream;
}

int OpenFolder::List(std::vector<std::string>& names) const {
  const std::unique_ptr<DIR, CloseListing> stream(OpenListing());
  if (!stream) return -1;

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

bool IsSameEntry(const struct stat& first, const struct stat& second) {
  return first.st_dev == second.st_dev && first.st_ino == second.st_ino;
}
