#pragma once

#include <sys/stat.h>

#include <string>
#include <vector>

#include "platform/held_entry.h"
#include "platform/trusted_folder.h"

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

  // Opens an absolute path, as platform/trusted_folder.h says.
  static OpenFolder Open(const std::string& path) {
    return OpenFolder(Platform::HoldTrustedFolder(path));
  }

  // The same in one call, but false where the path leads over a link, or the host cannot tell.
  static OpenFolder OpenWithoutLinks(const std::string& path) {
    return OpenFolder(Platform::HoldFolderWithoutLinks(path));
  }

  // Opens the folder that holds the entry `path`, which is in normal form, and gives the entry's
  // name in there: "." for the root.
  static OpenFolder OpenHolder(const std::string& path, std::string& name);

  explicit operator bool() const { return static_cast<bool>(fd_); }
  int Descriptor() const { return fd_.Get(); }

  // ENOTDIR for all but folders.
  OpenFolder OpenChild(const std::string& name) const;
  OpenFolder OpenParent() const { return OpenChild(".."); }

  // The names of all entries but "." and "..".
  int List(std::vector<std::string>& names) const;

  // False also where that cannot be told.
  bool IsEmpty() const;

  // The entry itself, whatever it is and whoever may read it.
  Platform::UniqueFd Hold(const std::string& name) const;
  // For calls that take nothing but paths: leads to the entry in this very folder. They must be
  // told not to follow a link there.
  std::string PathOf(const std::string& name) const;
  int Rename(const std::string& from, const std::string& to) const;
  int Remove(const std::string& name) const;
  int RemoveFolder(const std::string& name) const;

 private:
  Platform::UniqueFd fd_;
};

using Platform::IsRoots;
using Platform::MayBeTrap;
using Platform::OthersMayChange;

// Whether both records are of the same entry. That is certain while one of them is held.
bool IsSameEntry(const struct stat& first, const struct stat& second);
