#pragma once

#include <sys/types.h>

#include <cstdint>
#include <ctime>
#include <set>
#include <string>
#include <string_view>

#include "platform/unique_fd.h"
#include "trelvik/core/non_copyable.h"
#include "trelvik/logging/backends/log_day.h"
#include "trelvik/logging/backends/log_place.h"
#include "trelvik/logging/host/private_fd.h"
#include "trelvik/logging/vocabulary/constants.h"

namespace Logging {

// The one way to a log file. An open file is locked against every other writer, in this process or
// another, and is not passed on to child programs. Which links are followed to it, LogPlace says.
// Every failure is reported as a panic message.
//
// The path may also lead to a device, a pipe or an open descriptor such as /dev/stdout. Such a log
// is only written: it is never locked, emptied or rotated, so that others can use it too. So is one
// on a file system that knows no locks.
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
  bool Open(const std::string& path, bool append, uint32_t timeout = 0);
  // The same for a channel's own file, which stays open. Only its first opening may empty it.
  bool OpenOwn(const std::string& path, bool append, uint32_t timeout = 0);
  // Opens, and creates, a file that others write too, at once and without the lock. TryLock then
  // answers whether the lock could be had, and with it the right to rename or empty the file.
  bool OpenUnlocked(const std::string& path, bool stays_open = false);
  bool TryLock();
  void Unlock();
  void Empty();
  void Close();
  // Lets go of the folder too, so that its disk can be unmounted.
  void Leave();

  // For a log that has just been written under its lock: whether it has outgrown its limit or, with
  // `one_day`, the text was the first of another day.
  bool IsDueForRotation(uint32_t max_size, bool one_day);
  bool IsFull(uint32_t max_size) { return max_size != kNoLimit && IsLargerThan(max_size); }
  // Whether the log was last written, or made, on another day. One that holds no more than
  // `new_text` bytes is taken for today's: it would only push out what has a day's lines.
  bool IsOfAnotherDay(int64_t new_text = 0);
  void Remove() { place_.Remove(); }

  // For the rotation of an open log. Makes the file that is to follow it, called `<log>.next` until
  // it gets the log's name. It is locked before that, so that no writer who waits for the log can
  // have it in between. Whoever may use the log may use it too.
  void MakeNext();
  // The same for a log that keeps its name: makes the one at `path`, unless it is there.
  void MakeNext(const std::string& path);
  // The log becomes its older generation, whose former self is removed, and the next file takes its
  // place. Failures are panic messages in the name of `backend`. False when the log is still there.
  bool MoveToOlderGeneration(const char* backend);
  // Goes over to that file. Where it has not got the name, whatever has it is opened. In a folder
  // where nothing can be renamed, that is the log itself, which has to be emptied if it is full.
  bool OpenNext(bool log_is_full);
  // For a log that is to be closed for the one at `path`: where it CannotLeave, it stays, as if it
  // had been opened anew, and the answer is true. A full one is emptied, unless it has moved away.
  bool GoOn(const std::string& path, bool log_is_full);

  // Somebody may have deleted or renamed the log, and another process begun it anew.
  void CloseIfReplaced();

  bool IsOpen() const { return static_cast<bool>(file_); }
  // Open, and neither renamed nor deleted since, nor moved with its folder.
  bool IsInPlace() const { return IsOpen() && place_.HoldsAt(path_, file_.Get()); }
  // Open, and not one of those that are only written.
  bool IsFile() const { return IsOpen() && is_file_; }
  // Whether text can be written now.
  bool TakesText() const;
  int GetHandle() const { return file_.Get(); }
  const LogPlace& GetPlace() const { return place_; }
  // When the log was last written, as far as that was asked when it was opened.
  std::time_t GetDate() const { return day_.GetDate(); }
  // As it was last opened.
  const std::string& GetPath() const { return path_; }

  // Appends all the bytes, or as many as the disk takes. Where a line was cut short, the next text
  // begins on a line of its own.
  bool Write(std::string_view bytes);
  enum class WriteResult {
    kDone,
    kFailed,   // errno tells why.
    kStalled,  // The file took nothing, and gave no reason.
  };
  // The same, but reports nothing.
  WriteResult TryWrite(std::string_view bytes);
  // The file's size now; negative, with errno set, when it has none.
  int64_t GetSize() const;

  // The last `lines` + 1 lines of a file, or all for a count below 1. A line above 4095 bytes
  // counts as several.
  static LoggingResult Read(const std::string& path, int lines, std::string& text);

  // Opens the file at its LogPlace, without a lock. Leaves its failure, in errno, to the caller.
  static Platform::UniqueFd OpenFile(const std::string& path, int flags, mode_t mode = 0666);
  // `name` is for the panic message.
  static Platform::UniqueFd DupHandle(int fd, const char* name);
  // The current time when the file does not tell.
  static std::time_t GetLastWriteTime(int fd);
  // The time by the clock that dates the open log: on a share, that of its server.
  static std::time_t GetFileTime(const LogPlace& place, int fd);
  // Whether the path leads to the open file.
  static bool StillNames(const std::string& path, int fd);
  // Whether it leads to another one, which is made if need be. What can no longer be reached by its
  // path, as after a chroot, has not been replaced.
  static bool IsReplaced(const std::string& path, int fd);
  // Whether closing the open file would gain nothing, or cost the log: the path leads to the same
  // one, or to one that may neither be opened nor made, as by a program that has begun as root and
  // goes on as another user. A file that was deleted is let go.
  static bool CannotLeave(const std::string& path, int fd);

 private:
  enum class Attempt { kLocked, kOpenFailed, kLockFailed };

  Attempt TryOpen(bool append);
  void Take(Platform::UniqueFd file);
  void Begin();
  void MakeNextAt(const LogPlace& place);
  // Cheaper after every line than GetSize. Only what strangers append, ignoring the lock, may be
  // noticed a few kilobytes late.
  bool IsLargerThan(int64_t limit);
  bool WaitForRoom();
  // Whether the older generation already ends on that day. A clock that is set back lets the same
  // day begin twice, and the second rotation would cost what the first has kept.
  bool HasRotatedOn(std::time_t day) const;

  PrivateFd file_;
  PrivateFd next_;
  LogPlace place_;
  std::string path_;
  bool is_file_ = false;
  std::set<std::string> own_paths_;
  LogDay day_;
  int64_t measured_size_ = 0;
  int64_t written_since_measuring_ = 0;
  int64_t last_length_ = 0;  // Of the text written last.
  bool ends_inside_line_ = false;
  bool waits_for_room_ = true;  // In a pipe, until that was in vain.
};

// The path of a configured file or folder name: placeholders replaced, and below `home` unless it
// is absolute.
std::string ResolveLogPath(const std::string& home, std::string_view name_template);

// A file and its one older generation.
inline constexpr uint32_t kFileGenerations = 2;
inline constexpr char kOlderGenerationSuffix[] = ".bak";

}  // namespace Logging
