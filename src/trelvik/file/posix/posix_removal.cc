#include "trelvik/file/posix/posix_removal.h"

#include <cerrno>
#include <utility>
#include <vector>

#include "trelvik/file/posix/open_folder.h"
#include "trelvik/file/posix/posix_file.h"
#include "trelvik/file/posix/posix_path.h"

namespace {

// Removes depth first. However deep the tree is, only its top and the current folder are held open.
// The way up leads through "..", and counts only if it ends in the folder that we came through:
// somebody may have moved the lower one elsewhere.
class OpenTreeRemover {
 public:
  explicit OpenTreeRemover(posix_dir& dir) : dir_(dir), path_(dir.GetPath(u".")) {}

  Common::Error Run(bool keep_top) {
    if (keep_top) {
      OpenFolder top = dir_.OpenSelf();
      if (!top) return dir_.TakeError();
      if (Empty(std::move(top)) && unlisted_top_ != 0) {
        errno = unlisted_top_;
        Record(LINE_TAG, kFileOpenError);
      }
      return first_failure_;
    }
    const posix_dir::place found = dir_.Locate(u".");
    if (!found.Folder) return dir_.TakeError();
    if (IsLink(found.Folder, found.Name)) {
      if (found.Folder.Remove(found.Name) != 0) Record(LINE_TAG, kFileRemoveError);
    } else if (Empty(found.Folder.OpenChild(found.Name))) {
      RemoveEmptied(found.Folder, found.Name, unlisted_top_);
    }
    return first_failure_;
  }

 private:
  struct Level {
    std::string Name;
    struct stat Status;
    std::vector<std::string> Folders;  // yet to be removed
    int Unlisted = 0;                  // why its entries could not be listed
  };

  static bool IsLink(const OpenFolder& folder, const std::string& name) {
    struct stat status;
    return Platform::StatEntry(folder.Descriptor(), name, status) == 0 && S_ISLNK(status.st_mode);
  }

  // False when the top could not be opened.
  bool Empty(OpenFolder top) {
    if (!top) {
      Record(LINE_TAG, kFileOpenError);
      return false;
    }
    top_ = std::move(top);
    folder_ = top_.OpenChild(".");
    if (!folder_) {
      unlisted_top_ = errno;
      return true;
    }
    Enter("");
    while (!levels_.empty()) {
      std::vector<std::string>& folders = levels_.back().Folders;
      if (folders.empty()) {
        Leave();
        continue;
      }
      const std::string name = std::move(folders.back());
      folders.pop_back();
      RemoveFolder(name);
    }
    return true;
  }

  // Goes into the folder, unless something else has taken its place.
  void RemoveFolder(const std::string& name) {
    OpenFolder child = folder_.OpenChild(name);
    if (!child) {
      if (errno != ENOTDIR || folder_.Remove(name) != 0) {
        RecordUnlessGone(LINE_TAG, kFileOpenError, name);
      }
      return;
    }
    if (IsMounted(child)) return;
    folder_ = std::move(child);
    Enter(name);
  }

  bool IsMounted(const OpenFolder& child) const {
    struct stat status;
    return Platform::IsMountPoint(child.Descriptor(), "") ||
           (fstat(child.Descriptor(), &status) == 0 &&
            status.st_dev != levels_.back().Status.st_dev);
  }

  // Removes the files of the current folder and makes it the last level.
  void Enter(const std::string& name) {
    Level& level = levels_.emplace_back(Level{name, {}, {}});
    std::vector<std::string> entries;
    if (fstat(folder_.Descriptor(), &level.Status) != 0 || folder_.List(entries) != 0) {
      level.Unlisted = errno;
    }
    for (std::string& entry : entries) {
      if (folder_.Remove(entry) == 0) continue;
      const int number = errno;
      if (folder_.OpenChild(entry)) {
        level.Folders.push_back(std::move(entry));
      } else {
        errno = number;
        RecordUnlessGone(LINE_TAG, kFileRemoveError, entry);
      }
    }
  }

  // Removes the last level, which is empty by now or will never be.
  void Leave() {
    const std::string name = std::move(levels_.back().Name);
    const int unlisted = levels_.back().Unlisted;
    levels_.pop_back();
    if (levels_.empty()) {  // The top is not ours to remove.
      unlisted_top_ = unlisted;
      return;
    }

    folder_ = folder_.OpenParent();
    if (IsAt(folder_, levels_.back()) || FindDeepestLevel()) {
      RemoveEmptied(folder_, name, unlisted, name);
    }
  }

  // A folder that could not be listed may have been empty. If not, that is why it stays.
  void RemoveEmptied(const OpenFolder& holder, const std::string& name, int unlisted,
                     const std::string& below_level = "") {
    if (holder.RemoveFolder(name) == 0) return;
    if (unlisted != 0) errno = unlisted;
    RecordUnlessGone(LINE_TAG, unlisted != 0 ? kFileOpenError : kFileRemoveError, below_level);
  }

  static bool IsAt(const OpenFolder& folder, const Level& level) {
    struct stat status;
    return folder && fstat(folder.Descriptor(), &status) == 0 && IsSameEntry(status, level.Status);
  }

  // Goes on in the deepest level that is still where it was. Tells whether that is the last.
  bool FindDeepestLevel() {
    folder_ = top_.OpenChild(".");
    size_t depth = 1;
    for (; depth < levels_.size(); ++depth) {
      OpenFolder child = folder_.OpenChild(levels_[depth].Name);
      if (!IsAt(child, levels_[depth])) break;
      folder_ = std::move(child);
    }
    const bool is_last = depth == levels_.size();
    levels_.resize(depth);
    return is_last;
  }

  void RecordUnlessGone(const Common::LineTag& tag, Common::ErrorCode code,
                        const std::string& name = "") {
    if (errno != ENOENT) Record(tag, code, name);
  }

  // Keeps the failure of the last call, on the current folder or an entry of it, if it is the
  // first.
  void Record(const Common::LineTag& tag, Common::ErrorCode code, const std::string& name = "") {
    if (first_failure_) return;
    const int number = errno;
    std::string path = path_;
    for (const Level& level : levels_) GetPosixPath(path, level.Name);
    GetPosixPath(path, name);
    errno = number;
    first_failure_ = posix_base_file::ConvertErrorCode(tag, code, path.c_str());
  }

  posix_dir& dir_;
  const std::string path_;
  OpenFolder top_;
  OpenFolder folder_;
  std::vector<Level> levels_;  // from the top to the current folder
  int unlisted_top_ = 0;       // as Level::Unlisted
  Common::Error first_failure_;
};

}  // namespace

Common::Error PosixRemoveTree(posix_dir& dir, bool keep_top) {
  return OpenTreeRemover(dir).Run(keep_top);
}
