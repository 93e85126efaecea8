#include "trelvik/logging/backends/file_io.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <thread>
#include <vector>

#include "platform/file_control.h"
#include "platform/missing_locks.h"
#include "trelvik/core/debug/assertion.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/host/local_time.h"
#include "trelvik/logging/host/paths.h"
#include "trelvik/logging/host/waitable_objects.h"
#include "trelvik/logging/vocabulary/name_template.h"

namespace Logging {
namespace {

using Platform::UniqueFd;

constexpr int kLogFlags = O_RDWR | O_CREAT | O_APPEND;
constexpr std::chrono::milliseconds kRetryPause{1};
constexpr size_t kMaxLineLength = 4095;
constexpr int64_t kMeasuringInterval = 4096;
constexpr int kPatienceWithPipe = 1000;  // Milliseconds.

// Truncating an empty file makes some file systems write it out when it is closed, at every
// rotation.
bool MakeEmpty(int fd) { return lseek(fd, 0, SEEK_END) <= 0 || ftruncate(fd, 0) == 0; }

bool IsOwnFile(const LogPlace& place, int fd) {
  struct stat status {};
  return !place.IsDescriptor() && fstat(fd, &status) == 0 && S_ISREG(status.st_mode);
}

std::string ReadAll(int fd) {
  std::string content;
  char piece[4096];
  for (ssize_t count; (count = read(fd, piece, sizeof piece)) > 0;) content.append(piece, count);
  return content;
}

std::vector<size_t> LineStarts(std::string_view text) {
  std::vector<size_t> starts;
  for (size_t start = 0; start < text.size();) {
    starts.push_back(start);
    const std::string_view piece = text.substr(start, kMaxLineLength);
    start += std::min(piece.find('\n'), piece.size() - 1) + 1;
  }
  return starts;
}

}  // namespace

bool FileIo::Open(const std::string& path, bool append, uint32_t timeout) {
  SAFE_ASSERT(!IsOpen());
  path_ = path;
  const Deadline deadline = DeadlineAfter(std::chrono::milliseconds(timeout));
  Attempt attempt = TryOpen(append);
  while (attempt != Attempt::kLocked && std::chrono::steady_clock::now() < deadline) {
    std::this_thread::sleep_for(kRetryPause);
    attempt = TryOpen(append);
  }
  if (attempt == Attempt::kOpenFailed) {
    PanicMessage("FileIo(%s): open failed. Error %i", path.c_str(), errno);
  } else if (attempt == Attempt::kLockFailed) {
    PanicMessage("FileIo(%s): flock(LOCK_EX) failed: %i", path.c_str(), errno);
  }
  return attempt == Attempt::kLocked;
}

bool FileIo::OpenOwn(const std::string& path, bool append, uint32_t timeout) {
  if (!Open(path, append || own_paths_.contains(path), timeout)) return false;
  place_.NoteFolder();
  own_paths_.insert(path);
  return true;
}

bool FileIo::OpenUnlocked(const std::string& path, bool stays_open) {
  SAFE_ASSERT(!IsOpen());
  path_ = path;
  place_ = LogPlace::Find(path);
  UniqueFd file = place_ ? place_.Open(kLogFlags) : UniqueFd();
  if (file) {
    if (stays_open) place_.NoteFolder();
    is_file_ = IsOwnFile(place_, file.Get());
    Take(std::move(file));
  } else {
    PanicMessage("FileIo(%s): open failed. Error %i", path.c_str(), errno);
    Leave();
  }
  return IsOpen();
}

bool FileIo::TryLock() {
  return IsFile() && flock(file_.Get(), LOCK_EX | LOCK_NB) == 0 && place_.Holds(file_.Get());
}

void FileIo::Unlock() { flock(file_.Get(), LOCK_UN); }

void FileIo::Empty() {
  if (MakeEmpty(file_.Get())) return;
  PanicMessage("FileIo(%s): truncate failed: %i", path_.c_str(), errno);
}

FileIo::Attempt FileIo::TryOpen(bool append) {
  place_ = {};  // Its descriptor may be the last that is left.
  place_ = LogPlace::Find(path_);
  if (!place_) return Attempt::kOpenFailed;
  UniqueFd file = place_.Open(kLogFlags);
  if (!file) return Attempt::kOpenFailed;
  is_file_ = IsOwnFile(place_, file.Get());
  if (is_file_ && flock(file.Get(), LOCK_EX | LOCK_NB) != 0) {
    if (!Platform::IsWithoutLocks(errno)) return Attempt::kLockFailed;
    is_file_ = false;
  }
  if (is_file_) {
    if (!place_.Holds(file.Get())) {
      // The lock's last holder has rotated the file away since we opened it.
      errno = EWOULDBLOCK;
      return Attempt::kLockFailed;
    }
    // Only now is it sure that this is nobody's live log.
    if (!append && !MakeEmpty(file.Get())) return Attempt::kOpenFailed;
  }
  Take(std::move(file));
  return Attempt::kLocked;
}

void FileIo::Take(UniqueFd file) {
  file_ = std::move(file);
  Begin();
}

void FileIo::Begin() {
  day_.Begin(GetLastWriteTime(file_.Get()));
  written_since_measuring_ = kMeasuringInterval;
  if (ends_inside_line_ && GetSize() == 0) ends_inside_line_ = false;
}

void FileIo::Close() {
  // A child between fork and exec shares the lock, so closing alone might not end it.
  if (IsFile() && flock(file_.Get(), LOCK_UN) != 0) {
    PanicMessage("FileIo: flock(LOCK_UN) failed: %i", errno);
  }
  file_.Reset();
}

void FileIo::Leave() {
  Close();
  next_.Reset();
  place_ = {};
}

bool FileIo::IsDueForRotation(uint32_t max_size, bool one_day) {
  if (!IsFile()) return false;
  return IsFull(max_size) || (one_day && IsOfAnotherDay(last_length_));
}

bool FileIo::IsOfAnotherDay(int64_t new_text) {
  if (!IsFile() || !day_.MayBeOver()) return false;
  const std::time_t now = GetFileTime(place_, file_.Get());
  if (!day_.IsOver(now)) return false;
  if (GetSize() > new_text && !HasRotatedOn(now)) return true;
  day_.Begin(now);
  return false;
}

bool FileIo::HasRotatedOn(std::time_t day) const {
  const UniqueFd older = place_.Beside(kOlderGenerationSuffix).Open(O_RDONLY);
  return older && CompareDays(GetLastWriteTime(older.Get()), day) == 0;
}

void FileIo::MakeNext() {
  const LogPlace place = place_.Beside(kNextSuffix);
  place.Remove();  // Of a process that was killed.
  MakeNextAt(place);
}

void FileIo::MakeNextAt(const LogPlace& place) {
  next_ = place.MakeLike(file_.Get(), kLogFlags);
  if (next_) flock(next_.Get(), LOCK_EX | LOCK_NB);
}

void FileIo::MakeNext(const std::string& path) {
  const LogPlace place = LogPlace::Find(path);
  if (place) place.MakeLike(file_.Get(), O_WRONLY);
}

bool FileIo::MoveToOlderGeneration(const char* backend) {
  const LogPlace older = place_.Beside(kOlderGenerationSuffix);
  const LogPlace next = place_.Beside(kNextSuffix);
  const std::string older_path = path_ + kOlderGenerationSuffix;
  if (older.Remove() != 0 && errno != ENOENT) {
    PanicMessage("%s: unable to remove %s. error %i", backend, older_path.c_str(), errno);
  }
  // In one step: another writer would begin the log anew in between, with rights of his own.
  const bool is_linked = next_ && place_.LinkTo(older) == 0;
  if (is_linked && next.MoveTo(place_) == 0) return true;
  if (is_linked) older.Remove();
  const bool is_moved = place_.MoveTo(older) == 0 || errno == ENOENT;
  if (!is_moved) {
    PanicMessage("%s: unable to rename %s to %s. error %i", backend, path_.c_str(),
                 older_path.c_str(), errno);
  }
  next.Remove();
  // The host makes no second names. A rename might replace what that writer has begun.
  if (is_moved && next_) MakeNextAt(place_);
  return is_moved;
}

bool FileIo::OpenNext(bool log_is_full) {
  PrivateFd next = std::move(next_);
  if (next && place_.Holds(next.Get())) {
    Close();
    Take(UniqueFd(next.Release()));
    return true;
  }
  if (next) place_.Beside(kNextSuffix).Remove();
  if (GoOn(path_, log_is_full)) return true;
  Close();
  return OpenOwn(path_, /*append=*/true);
}

bool FileIo::GoOn(const std::string& path, bool log_is_full) {
  if (!IsOpen() || !CannotLeave(path, file_.Get())) return false;
  if (log_is_full && IsInPlace()) Empty();
  Begin();
  return true;
}

void FileIo::CloseIfReplaced() {
  if (IsOpen() && IsReplaced(path_, file_.Get())) Close();
}

bool FileIo::Write(std::string_view bytes) {
  const WriteResult result = TryWrite(bytes);
  if (result == WriteResult::kDone) return true;
  PanicMessage("FileIo(%s): write() failed: %i", path_.c_str(),
               result == WriteResult::kStalled ? EIO : errno);
  return false;
}

FileIo::WriteResult FileIo::TryWrite(std::string_view bytes) {
  SAFE_ASSERT(IsOpen());
  std::string on_new_line;
  if (ends_inside_line_) bytes = on_new_line.append(1, '\n').append(bytes);
  last_length_ = std::ssize(bytes);
  written_since_measuring_ += last_length_;
  while (!bytes.empty()) {
    const ssize_t count = write(file_.Get(), bytes.data(), bytes.size());
    if (count == 0) return WriteResult::kStalled;
    if (count < 0 && errno != EINTR && !(errno == EAGAIN && WaitForRoom())) {
      return WriteResult::kFailed;
    }
    if (count < 0) continue;
    ends_inside_line_ = static_cast<size_t>(count) < bytes.size() && bytes[count - 1] != '\n';
    bytes.remove_prefix(count);
  }
  waits_for_room_ = true;
  return WriteResult::kDone;
}

// Whoever reads a pipe may be slow, but must not stop the program.
bool FileIo::WaitForRoom() {
  pollfd pipe{file_.Get(), POLLOUT, 0};
  waits_for_room_ = waits_for_room_ && poll(&pipe, 1, kPatienceWithPipe) > 0;
  errno = EAGAIN;
  return waits_for_room_;
}

int64_t FileIo::GetSize() const { return lseek(file_.Get(), 0, SEEK_END); }

bool FileIo::TakesText() const {
  return IsOpen() && !(IsFile() && Platform::IsDiskFull(file_.Get(), GetSize()));
}

bool FileIo::IsLargerThan(int64_t limit) {
  const int64_t expected_size = measured_size_ + written_since_measuring_;
  if (expected_size <= limit && written_since_measuring_ < kMeasuringInterval) return false;
  measured_size_ = GetSize();
  written_since_measuring_ = 0;
  return measured_size_ > limit;
}

LoggingResult FileIo::Read(const std::string& path, int lines, std::string& text) {
  text.clear();
  const LogPlace place = LogPlace::Find(path);
  const UniqueFd file = place ? place.Open(O_RDONLY) : UniqueFd();
  // A device may have no end.
  if (!file || !IsOwnFile(place, file.Get())) return LOGGING_RC_NO_ACCESS;
  text = ReadAll(file.Get());
  const std::vector<size_t> starts = LineStarts(text);
  if (lines >= 1 && starts.size() > static_cast<size_t>(lines)) {
    text.erase(0, starts[starts.size() - lines - 1]);
  }
  return LOGGING_RC_NOERROR;
}

UniqueFd FileIo::OpenFile(const std::string& path, int flags, mode_t mode) {
  const LogPlace place = LogPlace::Find(path);
  return place ? place.Open(flags, mode) : UniqueFd();
}

UniqueFd FileIo::DupHandle(int fd, const char* name) {
  UniqueFd copy(fcntl(fd, F_DUPFD_CLOEXEC, 0));
  if (!copy) PanicMessage("gzWriter(%s): failed to duplicate the file descriptor: %i", name, errno);
  return copy;
}

std::time_t FileIo::GetLastWriteTime(int fd) {
  struct stat status {};
  if (fstat(fd, &status) == 0) return status.st_mtime;
  PanicMessage("fstat() failed: %i", errno);
  return std::time(nullptr);
}

std::time_t FileIo::GetFileTime(const LogPlace& place, int fd) {
  const std::time_t last_write = GetLastWriteTime(fd);
  if (CompareDays(last_write, CurrentTime()) == 0) return last_write;
  // Some servers date a file only when it is closed, but a new one at once.
  const LogPlace next = place.Beside(kNextSuffix);
  next.Remove();
  const UniqueFd file = next.Open(O_RDWR | O_CREAT | O_EXCL);
  if (!file) return last_write;
  next.Remove();
  return GetLastWriteTime(file.Get());
}

bool FileIo::StillNames(const std::string& path, int fd) {
  const LogPlace place = LogPlace::Find(path);
  return place && place.Holds(fd);
}

bool FileIo::IsReplaced(const std::string& path, int fd) {
  const LogPlace place = LogPlace::Find(path);
  return place && !place.Holds(fd) && place.Open(kLogFlags);
}

bool FileIo::CannotLeave(const std::string& path, int fd) {
  struct stat status {};
  if (fstat(fd, &status) != 0 || status.st_nlink == 0) return false;
  if (StillNames(path, fd)) return true;
  // When it is descriptors or room that are short, the other one can soon be had.
  return !IsReplaced(path, fd) && (errno == EACCES || errno == ENOENT);
}

std::string ResolveLogPath(const std::string& home, std::string_view name_template) {
  const std::string name = ProcessTemplate(name_template);
  return name.starts_with('/') || name.starts_with('\\') ? name : JoinPaths(home, name);
}

}  // namespace Logging
