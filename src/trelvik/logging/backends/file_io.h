#pragma once

#include <sys/types.h>

#include <cstdint>
#include <ctime>
#include <set>
#include <string>
#include <string_view>

#include "platform/unique_fd.h"
#include "trelvik/core/non_copyable.h"
#include "trelvik/logging/host/private_fd.h"
#include "trelvik/logging/vocabulary/constants.h"

namespace Logging {

// The one way to a log file. An open file is locked against every other writer, in this process or
// another, and is not passed on to child programs. A symbolic link in the place of the file or of
// its folder is removed, never followed; only the system's own links, the folders directly in "/"
// and "/var", are left alone. Every failure is reported as a panic message.
//
// It has no lock of its own.
class FileIo : Common::NonCopyable {
 public:
  FileIo() = default;
  ~FileIo() { Close(); }

  // What MakeNext adds to the log's name.
  static constexpr char kNextSuffix[] = ".next";

  // Creates the file if need be and locks it, trying again for `timeout` milliseconds. Without
  // `append` it is then emptied. The file that is locked is the one that the path names by then.
  // Where the file system knows no locks, it is opened without, and never emptied.
  bool Open(const std::string& path, bool append, uint32_t timeout = 0);
  // The same for a channel's own file, which only the first opening may empty.
  bool OpenOwn(const std::string& path, bool append);
  // Opens, and creates, a file that others write too, at once and without the lock. TryLock then
  // answers whether the lock could be had, and with it the right to rename or empty the file.
  bool OpenUnlocked(const std::string& path);
  bool TryLock();
  void Empty();
  void Close();

  // For the rotation of an open log. Makes the file that is to follow it, and answers what that is
  // called until the caller renames it; empty after a failure. It is locked before it gets the
  // log's name, so that no writer who waits for the log can have it in between.
  std::string MakeNext();
  // Goes over to that file. Where it has not got the name, whatever has it is opened and emptied.
  bool OpenNext();

  // Somebody may have deleted or renamed the log, and another process begun it anew.
  void CloseIfReplaced();

  bool IsOpen() const { return static_cast<bool>(file_); }
  // Open, and neither renamed nor deleted since.
  bool IsInPlace() const { return IsOpen() && StillNames(path_, file_.Get()); }
  int GetHandle() const { return file_.Get(); }
  // As it was last opened.
  const std::string& GetPath() const { return path_; }
  // The modification time that the file had when it was last opened.
  std::time_t GetLastWriteTime() const { return last_write_time_; }

  // Appends all the bytes, or as many as the disk takes.
  bool Write(std::string_view bytes);
  // The file's size now; negative, with errno set, when it has none.
  int64_t GetSize() const;
  // Cheaper after every line than GetSize. Only what strangers append, ignoring the lock, may be
  // noticed a few kilobytes late.
  bool IsLargerThan(int64_t limit);

  // The last `lines` + 1 lines of a file, or all for a count below 1. A line above 4095 bytes
  // counts as several.
  static LoggingResult Read(const std::string& path, int lines, std::string& text);

  // Removes the symbolic links that must not be followed. False when that fails. A path that ends
  // in '/' stands for the folder alone.
  static bool PreCheckFile(const std::string& path);
  // `open` behind PreCheckFile, without a lock. Only this one leaves its failure, in errno, to the
  // caller.
  static Platform::UniqueFd OpenFile(const std::string& path, int flags, mode_t mode = 0666);
  // `name` is for the panic message.
  static Platform::UniqueFd DupHandle(int fd, const char* name);
  // The current time when the file does not tell.
  static std::time_t GetLastWriteTime(int fd);
  // Whether the path leads to the open file.
  static bool StillNames(const std::string& path, int fd);
  // Whether it leads to another one, which is made if need be. What can no longer be reached by its
  // path, as after a chroot, has not been replaced.
  static bool IsReplaced(const std::string& path, int fd);

  enum class WriteResult {
    kDone,
    kFailed,   // errno tells why.
    kStalled,  // The file took nothing, and gave no reason.
  };
  // Continues short writes, and reports nothing.
  static WriteResult WriteAll(int fd, std::string_view bytes);

 private:
  enum class Attempt { kLocked, kOpenFailed, kLockFailed };

  Attempt TryOpen(bool append);
  void Take(Platform::UniqueFd file);

  PrivateFd file_;
  PrivateFd next_;
  std::string path_;
  std::set<std::string> own_paths_;
  std::time_t last_write_time_ = 0;
  int64_t measured_size_ = 0;
  int64_t written_since_measuring_ = 0;
};

// The path of a configured file or folder name: placeholders replaced, and below `home` unless it
// is absolute.
std::string ResolveLogPath(const std::string& home, std::string_view name_template);

}  // namespace Logging
