#include "trelvik/logging/backends/file_backend.h"

#include "trelvik/logging/vocabulary/name_template.h"

namespace Logging {

LoggingResult FileBackend::ApplyConfig(const char* channel) {
  file_.Close();
  if (Config.File.empty()) Config.File = std::string(channel) + ".log";
  if (Config.Enabled) Open(MakePathName());
  return LOGGING_RC_NOERROR;
}

void FileBackend::HandleEvent(LogEvent& event) {
  // At each line, looking would take longer than writing.
  const std::time_t now = std::time(nullptr);
  const bool looks = std::exchange(last_look_, now) != now;
  if (looks) file_.CloseIfReplaced();
  if (!file_.IsOpen() && !Open(MakePathName())) return;
  event.GetOutputBuffer(GetFlags(), GetPrefix(), line_);
  file_.Write(line_);
  if (IsInherited() && !looks) return;
  if (!file_.IsDueForRotation(Config.MaxSize, Config.OneDay)) return;
  IsInherited() ? RotateInherited() : Rotate();
}

bool FileBackend::Open(const std::string& path) {
  return IsInherited() ? file_.OpenUnlocked(path, /*stays_open=*/true)
                       : file_.OpenOwn(path, Config.Append);
}

void FileBackend::Rotate() {
  const bool has_date = Config.File.find(kDateSpelling) != std::string::npos;
  // What has the name now may be another process's live log.
  if (has_date || !file_.IsInPlace()) {
    const std::string path = MakePathName();
    // Until the next second there is no other name.
    if (has_date && path == file_.GetPath()) return;
    file_.MakeNext(path);
    if (file_.GoOn(path, file_.IsFull(Config.MaxSize))) return;
    file_.Close();
    Open(path);
    return;
  }
  file_.MakeNext();
  // Still under the lock: a writer who waits for the file must not get the older generation.
  file_.MoveToOlderGeneration("FileBackend");
  file_.OpenNext(file_.IsFull(Config.MaxSize));
}

// The lock must not outlast the rotation: the child may run on while its program is started anew.
void FileBackend::RotateInherited() {
  if (IsParentsFile(file_.GetPath()) || !file_.TryLock()) return;
  Rotate();
  if (file_.IsOpen()) file_.Unlock();
}

std::vector<Property> FileBackend::BuildPropertyArray() {
  return {Property::Writable("append", Config.Append),
          Property::Computed("active", [this] { return file_.TakesText(); }),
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

}  // namespace Logging
