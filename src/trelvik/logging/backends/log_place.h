#pragma once

#include <sys/types.h>

#include <memory>
#include <string>

#include "platform/unique_fd.h"
#include "trelvik/file/posix/open_folder.h"

namespace Logging {

// Where a log file really lies: its folder, held open, and its name there. Whatever others do to
// the path meanwhile, the file is opened, renamed and removed in that folder.
//
// A symbolic link is followed if only root or we ourselves can have put it there, such as
// /dev/stdout, or one from a log folder to a larger disk. Any other link in the place of the log or
// of its folder is removed and reported as a panic message, and a folder of our own takes that of
// the folder. Further up the path the rules of OpenFolder hold.
class LogPlace {
 public:
  LogPlace() = default;

  // False, with errno set, when the folder cannot be had. The file need not exist.
  static LogPlace Find(const std::string& path);
  // The folder at `path` itself.
  static OpenFolder FindFolder(const std::string& path);

  explicit operator bool() const { return folder_ != nullptr; }

  // As `open`, but it follows no link and waits for no pipe. Where the path leads to a descriptor
  // of this process, as /dev/stdout does, it is a copy of that.
  Platform::UniqueFd Open(int flags, mode_t mode = 0666) const;
  // Makes the file, which must not be there yet, for those who may use the file `model`.
  Platform::UniqueFd MakeLike(int model, int flags) const;
  // Whether the open file is still here.
  bool Holds(int fd) const;
  // Whether it is an open descriptor, in a folder of the host's such as /proc/self/fd.
  bool IsDescriptor() const { return is_descriptor_; }

  const OpenFolder& GetFolder() const { return *folder_; }
  // The place with a longer name in the same folder.
  LogPlace Beside(const std::string& suffix) const;
  // Both are 0, or -1 with errno set.
  int Remove() const;
  int MoveTo(const LogPlace& target) const;
  int LinkTo(const LogPlace& target) const;

 private:
  LogPlace(OpenFolder folder, std::string name, bool is_descriptor)
      : folder_(std::make_shared<const OpenFolder>(std::move(folder))),
        name_(std::move(name)),
        is_descriptor_(is_descriptor) {}

  std::shared_ptr<const OpenFolder> folder_;
  std::string name_;
  bool is_descriptor_ = false;
};

}  // namespace Logging
