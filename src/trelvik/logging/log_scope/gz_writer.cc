#include "trelvik/logging/log_scope/gz_writer.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cinttypes>
#include <system_error>
#include <thread>
#include <utility>

#include "platform/open_file_lock.h"
#include "trelvik/logging/backends/file_io.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/host/local_time.h"
#include "trelvik/logging/host/waitable_objects.h"
#include "trelvik/logging/log_scope/gz_integrity.h"

namespace Logging {
namespace {

constexpr size_t CHUNK_SIZE = 64 << 10;
// Levels 1 and 9 would show in the header, where the search for members expects a zero.
constexpr char kCompressionLevel[] = "w5";
constexpr int64_t kHeaderAndTrailerSize = 18;

constexpr char kRestoredBegin[] = "\n------ begin of restored log ------\n";
constexpr char kRestoredEnd[] = "\n------ end of restored log ------\n";

std::string ErrorText() { return std::generic_category().message(errno); }

}  // namespace

GzWriter::GzWriter(std::string home, LogScopeBackend& backend)
    : LogWriter(std::move(home), backend), name_(GzWriter::GenerateName(0)) {}

std::string GzWriter::GenerateName(uint32_t number) const {
  return LogWriter::GenerateName(number) + kGzSuffix;
}

LoggingResult GzWriter::ReadLog(int lines, std::string& text, uint32_t number) {
  const std::lock_guard lock(rotation_lock_);
  return ReadGzLog(GetPathName(number), lines, text);
}

// Opening and closing

void GzWriter::ApplyConfig() {
  LogTraceAsync("process=%i LogScope %s", getpid(), name_.c_str());
  StartIo();
  if (file_) DarnHoles();
}

bool GzWriter::Open() {
  if (file_ && FileIo::IsReplaced(GetPathName(0), file_.Get())) Close();
  if (!file_) StartIo();
  return static_cast<bool>(file_);
}

void GzWriter::StartIo() {
  place_ = LogPlace::Find(GetPathName(0));
  if (place_.IsOfOtherProcess()) {
    // That is only written. A chain is also read, and cut where it is damaged.
    place_ = {};
    errno = ENOTSUP;
  }
  // Appending, because the file may be emptied while it is open.
  if (place_) file_ = place_.Open(O_RDWR | O_APPEND);
  const bool is_new = place_ && !file_ && errno == ENOENT;
  if (is_new) file_ = place_.Open(O_RDWR | O_APPEND | O_CREAT | O_SYNC);
  if (!file_) {
    PanicMessage(is_new ? "GzWriter(%s): failed to create log file: %s"
                        : "gzWriter(%s): failed to open log: %s",
                 name_.c_str(), ErrorText().c_str());
    return;
  }
  if (!Lock()) return file_.Reset();
  place_.NoteFolder();
  day_.Begin(FileIo::GetLastWriteTime(file_.Get()));
  if (!(is_new || Verify()) || !BeginChunk()) return Close();
  WriteRestoredText();
}

bool GzWriter::Lock() {
  const Deadline deadline = DeadlineAfter(std::chrono::milliseconds(is_patient_ ? kPatience : 0));
  bool locked = Platform::LockOpenFile(file_.Get());
  while (!locked && std::chrono::steady_clock::now() < deadline) {
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    locked = Platform::LockOpenFile(file_.Get());
  }
  is_patient_ = locked;
  // The lock's last holder may have rotated the file away since we opened it.
  if (locked && place_.Holds(file_.Get())) return true;
  PanicMessage("gzWriter(%s): flock() failed: %i", name_.c_str(), locked ? EAGAIN : errno);
  return false;
}

bool GzWriter::Verify() {
  const int64_t size = GetLogSize();
  if (size < 0) return false;
  LogTraceAsync("gzWriter(%s): Verifying size=%" PRId64, name_.c_str(), size);
  backend_.DbgPrint("@@ size of file %08" PRIX64, size);
  if (size <= kHeaderAndTrailerSize) {
    LogTraceAsync("gzWriter(%s): size is too small", name_.c_str());
    return Truncate(0);
  }

  ChainEnd chain;
  try {
    chain = FindLastValidChunk(file_.Get(), size, backend_);
  } catch (const std::system_error& error) {
    PanicMessage("gzWriter(%s): can't read tail of log - %s", name_.c_str(), error.what());
    return false;
  }
  if (chain.End < size) {
    backend_.DbgPrint("@@ truncate file to size %08" PRIX64, chain.End);
    if (!Truncate(chain.End)) return false;
  }
  if (!chain.RestoredText.empty()) {
    LogTraceAsync("gzWriter(%s): restored %zu bytes of damaged chunk", name_.c_str(),
                  chain.RestoredText.size());
    restored_text_ += kRestoredBegin + chain.RestoredText + kRestoredEnd;
  } else if (chain.End > 0) {
    LogTraceAsync("gzWriter(%s): last chunk is correct. offset=%" PRId64 " length=%" PRIu64 " ",
                  name_.c_str(), chain.Offset, chain.Length);
  }
  return true;
}

// At once: the next crash may be near, and the text stands nowhere else.
void GzWriter::WriteRestoredText() {
  const std::string text = std::exchange(restored_text_, {});
  if (text.empty()) return;
  AddToChunk(text);
  if (CompleteChunk()) {
    if (!BeginChunk()) Close();
    return;
  }
  backend_.AppendString(text);
  ReplaceDamagedChunk();
}

void GzWriter::Close() {
  if (!file_) return;
  if (chunk_.IsOpen() && !CompleteChunk()) RemoveDamagedChunk();
  // A child between fork and exec shares the lock, so closing alone might not end it.
  if (!Platform::UnlockOpenFile(file_.Get())) {
    PanicMessage("gzWriter(%s): funlock() failed: %i", name_.c_str(), errno);
  }
  if (close(file_.Release()) != 0) {
    PanicMessage("gzWriter(%s): _close failed: %i", name_.c_str(), errno);
  }
}

// Writing

void GzWriter::Write(Batch& batch) {
  if (!Open()) return;
  if (BeginsEachDay() && day_.MayBeOver()) Flush();
  while (!batch.Empty() && chunk_.IsOpen()) {
    if (chunk_text_.size() < CHUNK_SIZE) {
      const std::string_view text = batch.GetNextChunk(CHUNK_SIZE - chunk_text_.size());
      chunk_text_ += text;
      AddToChunk(text);
      if (chunk_text_.size() < CHUNK_SIZE) continue;
    }
    Flush();
    // The disk is full. The lines that have waited longer come first.
    if (chunk_text_.size() >= CHUNK_SIZE) return;
  }
}

void GzWriter::Flush() {
  if (!file_) return StartIo();
  if (chunk_text_.empty()) return;
  if (!has_taken_all_) {
    // The disk was full while this member was written, and may have room now.
    CompleteChunk();
    ReplaceDamagedChunk();
    if (!chunk_.IsOpen()) return;
  }
  // A member that is left half written would hide all later ones from every reader.
  if (!CompleteChunk()) return ReplaceDamagedChunk();
  if (IsRotationDue()) {
    Rotate();
  } else if (!BeginChunk()) {
    Close();
    StartIo();
  }
}

void GzWriter::Rotate() {
  const std::lock_guard lock(rotation_lock_);
  PrivateFd next;
  const LogPlace next_place = place_.Beside(FileIo::kNextSuffix);
  // What has the name now may be another process's live log.
  if (place_.HoldsAt(GetPathName(0), file_.Get())) {
    // Locked before it gets the name, which a writer who waits for the log could else have first.
    next_place.Remove();  // Of a process that was killed.
    next = next_place.MakeLike(file_.Get(), O_RDWR | O_APPEND | O_SYNC);
    if (next && !Platform::LockOpenFile(next.Get())) next.Reset();
    RotateLogs(place_);
  }
  if (next && place_.Holds(next.Get())) {
    Close();
    file_ = std::move(next);
  } else {
    if (next) next_place.Remove();
    if (!FileIo::CannotLeave(GetPathName(0), file_.Get())) {
      Close();
      return StartIo();
    }
    if (GetLogSize() >= GetSizeLimit() && place_.HoldsAt(GetPathName(0), file_.Get())) Truncate(0);
  }
  day_.Begin(FileIo::GetLastWriteTime(file_.Get()));
  if (!BeginChunk()) Close();
}

bool GzWriter::IsOfAnotherDay() {
  if (!BeginsEachDay() || !day_.MayBeOver()) return false;
  const std::time_t date = day_.GetDate();
  const std::time_t now = FileIo::GetFileTime(place_, file_.Get());
  if (!day_.IsOver(now)) return false;
  // A file with nothing but this member would only push out an older one.
  if (chunk_start_ == 0) {
    day_.Begin(now);
    return false;
  }
  LogTraceAsync("gzWrite(%s): rotate logs day=%i prev=%i", name_.c_str(), ToLocalTime(now).tm_mday,
                ToLocalTime(date).tm_mday);
  return true;
}

bool GzWriter::IsRotationDue() {
  if (IsOfAnotherDay()) return true;
  const int64_t size = GetLogSize();
  const int64_t limit = GetSizeLimit();
  if (size < limit) return false;
  LogTraceAsync("gzWrite(%s): rotate logs size=%" PRId64 " limit=%" PRId64, name_.c_str(), size,
                limit);
  return true;
}

// Members

bool GzWriter::BeginChunk() {
  chunk_start_ = GetLogSize();
  if (chunk_start_ < 0) return false;
  Platform::UniqueFd duplicate = FileIo::DupHandle(file_.Get(), name_.c_str());
  if (!duplicate) return false;
  chunk_ = GzStream(std::move(duplicate), kCompressionLevel);
  has_taken_all_ = true;
  if (chunk_.IsOpen()) {
    AddToChunk(chunk_text_);  // Of a member that the disk had no room for.
  } else {
    PanicMessage("gzWrite(%s): failed to open zip stream", name_.c_str());
  }
  return chunk_.IsOpen();
}

void GzWriter::AddToChunk(std::string_view text) {
  const size_t taken = chunk_.Write(text);
  if (taken == text.size()) return;
  // Ending the member may still succeed, but not make it whole.
  has_taken_all_ = false;
  PanicMessage("gzWriter: gzwrite failed: nb=%zu rc=%zu", text.size(), taken);
}

bool GzWriter::CompleteChunk() {
  const int failure = chunk_.Close();
  if (failure != 0) PanicMessage("gzWriter(%s): gzclose failed: %i", name_.c_str(), failure);
  if (failure != 0 || !has_taken_all_) return false;
  chunk_text_.clear();
  return HasMemberAt(file_.Get(), chunk_start_);
}

void GzWriter::ReplaceDamagedChunk() {
  PanicMessage("gzWriter: overwrite damaged chunk at %" PRIx64 "h", chunk_start_);
  if (RemoveDamagedChunk() && BeginChunk()) return WriteRestoredText();
  PanicMessage("gzWriter: unable to begin chunk: %i", LOGGING_RC_INTERNAL);
  Close();
}

bool GzWriter::RemoveDamagedChunk() {
  if (HasMemberAt(file_.Get(), chunk_start_)) return Truncate(chunk_start_);
  // People empty a log in place when the disk is full. Then all that the file holds is what was
  // written of the member since: the whole, or a rest that would hide all later ones.
  const bool removed = HasMemberAt(file_.Get(), 0) ? Verify() : Truncate(0);
  if (!chunk_text_.empty()) restored_text_.clear();  // All of the member is written again.
  return removed;
}

bool GzWriter::Truncate(int64_t size) {
  if (ftruncate(file_.Get(), size) == 0) return true;
  PanicMessage("gzWriter(%s): truncate(%" PRId64 ") failed: %s", name_.c_str(), size,
               ErrorText().c_str());
  return false;
}

int64_t GzWriter::GetLogSize() const {
  const int64_t size = lseek(file_.Get(), 0, SEEK_END);
  if (size < 0) PanicMessage("gzWrite(%s): seek failed: %i", name_.c_str(), errno);
  return size;
}

}  // namespace Logging
