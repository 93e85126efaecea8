#include "trelvik/logging/backends/file_backend.h"

#include <cerrno>
#include <cstdio>

#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/host/local_time.h"

namespace Logging {

LoggingResult FileBackend::ApplyConfig(const char* channel) {
  file_.Close();
  if (Config.File.empty()) Config.File = std::string(channel) + ".log";
  if (Config.Enabled) Open();
  return LOGGING_RC_NOERROR;
}

void FileBackend::HandleEvent(LogEvent& event) {
  // At each line, looking would take longer than writing.
  const std::time_t now = std::time(nullptr);
  if (std::exchange(last_look_, now) != now) {
    file_.CloseIfReplaced();
    if (!is_locked_ && file_.IsOpen()) is_locked_ = TryLock();
  }
  if (!file_.IsOpen() && !Open()) return;
  event.GetOutputBuffer(GetFlags(), GetPrefix(), line_);
  file_.Write(line_);
  if (is_locked_ && IsDueForRotation(file_, Config.MaxSize, Config.OneDay)) Rotate();
}

bool FileBackend::Open() {
  const std::string path = GetPathName();
  if (!(IsInherited() ? file_.OpenUnlocked(path) : file_.OpenOwn(path, Config.Append))) {
    return false;
  }
  is_locked_ = TryLock();
  return true;
}

void FileBackend::Rotate() {
  if (!file_.IsInPlace()) {
    // What has the name now may be another process's live log.
    file_.Close();
    Open();
    return;
  }
  const std::string path = GetPathName();
  const std::string next = file_.MakeNext();
  // Still under the lock: a writer who waits for the file must not get the older generation.
  if (MoveToOlderGeneration(path, "FileBackend")) std::rename(next.c_str(), path.c_str());
  file_.OpenNext();
}

std::vector<Property> FileBackend::BuildPropertyArray() {
  return {Property::Writable("append", Config.Append),
          Property::Computed("active", [this] { return file_.IsOpen(); }),
          Property::ReadOnly("oneday", Config.OneDay),
          Property::Writable("maxSize", Config.MaxSize),
          Property::ReadOnly("file", Config.File),
          Property::ReadOnly("homeDir", home_dir_),
          Property::ReadOnly(PROP_NUM_LOG_FILES, kFileGenerations)};
}

LoggingResult FileBackend::GetProperty(std::string_view name, std::string& value) {
  const std::optional<uint32_t> index = LogFileIndex(name);
  if (!index) return Backend::GetProperty(name, value);
  if (*index >= kFileGenerations) return LOGGING_RC_NO_SUCH_PROPERTY;
  value = *index == 0 ? GetPathName() : GetPathName() + kOlderGenerationSuffix;
  return LOGGING_RC_NOERROR;
}

LoggingResult FileBackend::ReadLog(int lines, std::string& text, int index) {
  const bool exists = static_cast<uint32_t>(index) < kFileGenerations;
  return FileIo::Read(exists ? GetPathName() : "", lines, text);
}

bool IsDueForRotation(FileIo& file, uint32_t max_size, bool one_day) {
  if (max_size != kNoLimit && file.IsLargerThan(max_size)) return true;
  return one_day && !IsToday(file.GetLastWriteTime());
}

bool MoveToOlderGeneration(const std::string& path, const char* backend) {
  const std::string older = path + kOlderGenerationSuffix;
  if (std::remove(older.c_str()) != 0 && errno != ENOENT) {
    PanicMessage("%s: unable to remove %s. error %i", backend, older.c_str(), errno);
  }
  if (std::rename(path.c_str(), older.c_str()) == 0 || errno == ENOENT) return true;
  PanicMessage("%s: unable to rename %s to %s. error %i", backend, path.c_str(), older.c_str(),
               errno);
  return false;
}

}  // namespace Logging
