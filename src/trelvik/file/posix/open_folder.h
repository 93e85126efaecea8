#pragma once

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <string>
#include <vector>

#include "platform/held_entry.h"

// A folder that is held open. Whatever others do to its path meanwhile, these operations act in
// this very folder, and none of them follows a link in an entry's place: root may work in a folder
// where another user swaps entries, and touches nothing but what lies in it.
//
// Names are single components. Results are 0 or a descriptor, or -1 with errno set; a folder that
// could not be opened is false, with errno set.
class OpenFolder {
 public:
  OpenFolder() = default;
  explicit OpenFolder(Platform::UniqueFd folder) : fd_(std::move(folder)) {}

  // Opens a path that a caller or a setting names, as the host follows it. Only the last name is
  // looked at, since not every host does that: in a folder like /tmp, another user's link leads to
  // nothing but his own. Else that is EACCES, and `refused` gets the path of the link.
  static OpenFolder Open(const std::string& path, std::string* refused = nullptr);

  // The same in one call, but false where the path leads over a link, or the host cannot tell.
  static OpenFolder OpenWithoutLinks(const std::string& path) {
    return OpenFolder(Platform::HoldFolderWithoutLinks(AT_FDCWD, path));
  }

  // Opens a folder of the tree below this one; `path` has no "..". Links on the way
  // have to pass Platform::MayFollowInTree.
  OpenFolder OpenBelow(const std::string& path, std::string* refused = nullptr) const;

  explicit operator bool() const { return static_cast<bool>(fd_); }
  int Descriptor() const { return fd_.Get(); }

  Platform::UniqueFd Release() { return std::move(fd_); }

  // ENOTDIR for all but folders.
  OpenFolder OpenChild(const std::string& name) const;
  OpenFolder OpenParent() const { return OpenChild(".."); }

  // For `readdir`. Null, with errno set, when it may not be listed.
  DIR* OpenListing() const;
  // The names of all entries but "." and "..".
  int List(std::vector<std::string>& names) const;

  // The entry itself, whatever it is and whoever may read it.
  Platform::UniqueFd Hold(const std::string& name) const;
  // For calls that take nothing but paths: leads to the entry in this very folder. They must be
  // told not to follow a link there.
  std::string PathOf(const std::string& name) const;
  int Rename(const std::string& from, const std::string& to) const;
  int Remove(const std::string& name) const;
  int RemoveFolder(const std::string& name) const;

 private:
  // The folder behind the link `name`, if that counts in a tree.
  OpenFolder OpenBehind(const std::string& name, bool& is_refused) const;

  Platform::UniqueFd fd_;
};

// Whether both records are of the same entry. That is certain while one of them is held.
bool IsSameEntry(const struct stat& first, const struct stat& second);
