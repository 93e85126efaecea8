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
// A symbolic link in the place of the log counts if it, and the folder around it, are ours or
// root's. One in the place of its folder also counts if what it lies in and what it leads to have
// one owner, and he or root has laid it: so root logs where a user keeps his logs. Any other is
// removed and reported as a panic message, and a folder of our own takes that of the folder.
// Further up, the path is followed as the host does it.
//
// A link to a descriptor of ours, such as /dev/stdout, stands for it, whoever has laid it. One to
// that of another process, such as /proc/1/fd/1, leads where the host knows; its text need not be a
// path. What is behind is only written, and nothing but a pipe if the process is another user's: he
// may have opened a file that he cannot write.
class LogPlace {
 public:
  LogPlace() = default;

  // False, with errno set, when the folder cannot be had. The file need not exist.
  static LogPlace Find(std::string path);
  // The folder at `path` itself.
  static OpenFolder FindFolder(std::string path);

  explicit operator bool() const { return folder_ != nullptr; }

  // As `open`, but it follows no link and waits for no pipe, and writes nothing that another user
  // may have laid for us in a folder like /tmp.
  Platform::UniqueFd Open(int flags, mode_t mode = 0666) const;
  // Makes the file, which must not be there yet, for those who may use the file `model`.
  Platform::UniqueFd MakeLike(int model, int flags) const;
  // Whether the open file is still here.
  bool Holds(int fd) const;
  // For a log that stays open: notes where the folder is. HoldsAt then answers whether the file is
  // here, and nobody has moved the folder away from `path`, to keep what it holds. That the path
  // leads nowhere is no sign of it, but may come of a chroot.
  void NoteFolder();
  bool HoldsAt(const std::string& path, int fd) const;
  // Whether it is an open descriptor. Open makes a copy of ours.
  bool IsDescriptor() const { return descriptor_ != kNone; }
  bool IsOfOtherProcess() const { return descriptor_ == kOfOtherProcess; }

  const OpenFolder& GetFolder() const { return *folder_; }
  // The place with a longer name in the same folder.
  LogPlace Beside(const std::string& suffix) const;
  // All are 0, or -1 with errno set.
  int Remove() const;
  int MoveTo(const LogPlace& target) const;
  int LinkTo(const LogPlace& target) const;

 private:
  static constexpr int kNone = -1;
  static constexpr int kOfOtherProcess = -2;

  LogPlace(OpenFolder folder, std::string name, int descriptor = kNone)
      : folder_(std::make_shared<const OpenFolder>(std::move(folder))),
        name_(std::move(name)),
        descriptor_(descriptor) {}

  std::shared_ptr<const OpenFolder> folder_;
  std::string noted_folder_;
  std::string name_;
  int descriptor_ = kNone;
};

}  // namespace Logging
