#include "trelvik/logging/backends/file_io.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <thread>
#include <vector>

#include "platform/file_control.h"
#include "platform/missing_locks.h"
#include "trelvik/core/debug/assertion.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/host/paths.h"
#include "trelvik/logging/host/waitable_objects.h"
#include "trelvik/logging/vocabulary/name_template.h"

namespace Logging {
namespace {

using Platform::UniqueFd;

// Without O_NONBLOCK, a named pipe in the file's place could block its writer for ever.
constexpr int kSafeFlags = O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK | O_NOCTTY;
constexpr int kLogFlags = O_RDWR | O_CREAT | O_APPEND;
constexpr std::chrono::milliseconds kRetryPause{1};
constexpr size_t kMaxLineLength = 4095;
constexpr int64_t kMeasuringInterval = 4096;

bool IsSymlink(const std::string& path) {
  struct stat status {};
  return lstat(path.c_str(), &status) == 0 && S_ISLNK(status.st_mode);
}

// Such as /var/run, or /tmp and /var themselves on some hosts.
bool IsSystemLink(const std::string& folder) {
  const std::filesystem::path parent = std::filesystem::path(folder).parent_path() / ".";
  std::error_code unreadable;
  return equivalent(parent, "/", unreadable) || equivalent(parent, "/var", unreadable);
}

bool RemoveSymlink(const std::string& path) {
  PanicMessage("Symlink found %s", path.c_str());
  // Reporting may have opened the panic channel's file, and so have replaced this very link.
  if (!IsSymlink(path) || unlink(path.c_str()) == 0) return true;
  PanicMessage("Cannot remove %s, %i", path.c_str(), errno);
  return false;
}

bool ReplaceByFolder(const std::string& link) {
  if (!RemoveSymlink(link)) return false;
  if (mkdir(link.c_str(), S_IRWXU) == 0 || (errno == EEXIST && !IsSymlink(link))) return true;
  PanicMessage("Cannot create %s, %i", link.c_str(), errno);
  return false;
}

// A device cannot be truncated, and truncating an empty file makes some file systems write it out
// when it is closed, at every rotation.
bool MakeEmpty(int fd) { return lseek(fd, 0, SEEK_END) <= 0 || ftruncate(fd, 0) == 0; }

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

bool FileIo::OpenOwn(const std::string& path, bool append) {
  if (!Open(path, append || own_paths_.contains(path))) return false;
  own_paths_.insert(path);
  return true;
}

bool FileIo::OpenUnlocked(const std::string& path) {
  SAFE_ASSERT(!IsOpen());
  path_ = path;
  UniqueFd file = OpenFile(path, kLogFlags);
  if (file) {
    Take(std::move(file));
  } else {
    PanicMessage("FileIo(%s): open failed. Error %i", path.c_str(), errno);
  }
  return IsOpen();
}

bool FileIo::TryLock() { return flock(file_.Get(), LOCK_EX | LOCK_NB) == 0 && IsInPlace(); }

void FileIo::Empty() {
  if (MakeEmpty(file_.Get())) return;
  PanicMessage("FileIo(%s): truncate failed: %i", path_.c_str(), errno);
}

FileIo::Attempt FileIo::TryOpen(bool append) {
  UniqueFd file = OpenFile(path_, kLogFlags);
  if (!file) return Attempt::kOpenFailed;
  const bool locked = flock(file.Get(), LOCK_EX | LOCK_NB) == 0;
  if (!locked && !Platform::IsWithoutLocks(errno)) return Attempt::kLockFailed;
  if (!StillNames(path_, file.Get())) {
    // The lock's last holder has rotated the file away since we opened it.
    errno = EWOULDBLOCK;
    return Attempt::kLockFailed;
  }
  // Only now is it sure that this is nobody's live log.
  if (!append && locked && !MakeEmpty(file.Get())) return Attempt::kOpenFailed;
  Take(std::move(file));
  return Attempt::kLocked;
}

void FileIo::Take(UniqueFd file) {
  last_write_time_ = GetLastWriteTime(file.Get());
  file_ = std::move(file);
  written_since_measuring_ = kMeasuringInterval;
}

void FileIo::Close() {
  // A child between fork and exec shares the lock, so closing alone might not end it.
  if (file_ && flock(file_.Get(), LOCK_UN) != 0 && !Platform::IsWithoutLocks(errno)) {
    PanicMessage("FileIo: flock(LOCK_UN) failed: %i", errno);
  }
  file_.Reset();
}

std::string FileIo::MakeNext() {
  const std::string path = path_ + kNextSuffix;
  UniqueFd file = OpenFile(path, kLogFlags);
  if (!file || flock(file.Get(), LOCK_EX | LOCK_NB) != 0 || !MakeEmpty(file.Get())) return {};
  next_ = std::move(file);
  return path;
}

bool FileIo::OpenNext() {
  Close();
  PrivateFd next = std::move(next_);
  if (!next) return Open(path_, /*append=*/false);
  if (!StillNames(path_, next.Get())) {
    unlink((path_ + kNextSuffix).c_str());
    return Open(path_, /*append=*/false);
  }
  Take(UniqueFd(next.Release()));
  return true;
}

void FileIo::CloseIfReplaced() {
  if (IsOpen() && IsReplaced(path_, file_.Get())) Close();
}

bool FileIo::Write(std::string_view bytes) {
  SAFE_ASSERT(IsOpen());
  written_since_measuring_ += std::ssize(bytes);
  const WriteResult result = WriteAll(file_.Get(), bytes);
  if (result == WriteResult::kDone) return true;
  PanicMessage("FileIo(%s): write() failed: %i", path_.c_str(),
               result == WriteResult::kStalled ? EIO : errno);
  return false;
}

int64_t FileIo::GetSize() const { return lseek(file_.Get(), 0, SEEK_END); }

bool FileIo::IsLargerThan(int64_t limit) {
  const int64_t expected_size = measured_size_ + written_since_measuring_;
  if (expected_size <= limit && written_since_measuring_ < kMeasuringInterval) return false;
  measured_size_ = GetSize();
  written_since_measuring_ = 0;
  return measured_size_ > limit;
}

LoggingResult FileIo::Read(const std::string& path, int lines, std::string& text) {
  text.clear();
  const UniqueFd file(open(path.c_str(), O_RDONLY | kSafeFlags));
  if (!file) return LOGGING_RC_NO_ACCESS;
  text = ReadAll(file.Get());
  const std::vector<size_t> starts = LineStarts(text);
  if (lines >= 1 && starts.size() > static_cast<size_t>(lines)) {
    text.erase(0, starts[starts.size() - lines - 1]);
  }
  return LOGGING_RC_NOERROR;
}

bool FileIo::PreCheckFile(const std::string& path) {
  const size_t slash = path.rfind('/');
  const std::string folder = slash == std::string::npos ? "" : path.substr(0, slash);
  if (IsSymlink(folder) && !IsSystemLink(folder) && !ReplaceByFolder(folder)) return false;
  return !IsSymlink(path) || RemoveSymlink(path);
}

UniqueFd FileIo::OpenFile(const std::string& path, int flags, mode_t mode) {
  Platform::IgnoreFileSizeSignal();
  if (PreCheckFile(path)) return UniqueFd(open(path.c_str(), flags | kSafeFlags, mode));
  errno = EACCES;
  return {};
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

bool FileIo::StillNames(const std::string& path, int fd) {
  struct stat named {};
  struct stat opened {};
  return lstat(path.c_str(), &named) == 0 && fstat(fd, &opened) == 0 &&
         named.st_dev == opened.st_dev && named.st_ino == opened.st_ino;
}

bool FileIo::IsReplaced(const std::string& path, int fd) {
  return !StillNames(path, fd) && OpenFile(path, kLogFlags);
}

FileIo::WriteResult FileIo::WriteAll(int fd, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t count = write(fd, bytes.data(), bytes.size());
    if (count == 0) return WriteResult::kStalled;
    if (count < 0 && errno != EINTR) return WriteResult::kFailed;
    if (count > 0) bytes.remove_prefix(count);
  }
  return WriteResult::kDone;
}

std::string ResolveLogPath(const std::string& home, std::string_view name_template) {
  const std::string name = ProcessTemplate(name_template);
  return name.starts_with('/') || name.starts_with('\\') ? name : JoinPaths(home, name);
}

}  // namespace Logging
