#pragma once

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

  // Opens an absolute path one folder after the other. Links are followed, but for root only those
  // of its own: another user could have it work anywhere. So he could have anybody who follows his
  // link in a folder that all may write to, such as /tmp. These are the error EACCES.
  //
  // Where others may write, a link of root's need not lie where root has made it. It leads root
  // only into a folder of the user who owns the one that it lies in, and nowhere where all may
  // write.
  static OpenFolder Open(const std::string& path);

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

// Whether another user may have put the entry into a folder that all may write to, such as /tmp, to
// catch whoever follows or overwrites it. The host itself refuses both there, but it only sees
// paths that are followed by itself, and files that are opened to be created.
bool MayBeTrap(int folder, const struct stat& entry);

// Whether anybody but us and root may add, rename and remove the entries of a folder.
bool OthersMayChange(const struct stat& folder);

// Whether the owner of an entry is root. A user namespace that does not know root shows another
// one, to whom "/" belongs too.
bool IsRoots(uid_t user);

// Whether both records are of the same entry. That is certain while one of them is held.
bool IsSameEntry(const struct stat& first, const struct stat& second);
