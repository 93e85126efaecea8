#pragma once

#include <ctime>
#include <string>
#include <utility>

#include "trelvik/logging/backends/backend.h"
#include "trelvik/logging/backends/file_io.h"

namespace Logging {

// Appends lines to one file, unbuffered, and keeps it open and locked. After the line that makes
// the file too large, or the first line of a new day, the file becomes the older generation and a
// new one begins. A file that cannot be opened is tried again at every event. That somebody has
// deleted or renamed it is noticed within a second.
//
// In a forked child it also writes to a file that the parent has locked. It rotates that only once
// the parent has ended.
class FileBackend final : public BaseBackend<FileConfig, BF_SERIALIZE> {
 public:
  explicit FileBackend(std::string home_dir) : home_dir_(std::move(home_dir)) {}

  LoggingResult GetProperty(std::string_view name, std::string& value) override;
  // Both valid indexes read the current file.
  LoggingResult ReadLog(int lines, std::string& text, int index) override;

 private:
  void HandleEvent(LogEvent& event) override;
  LoggingResult ApplyConfig(const char* channel) override;
  std::vector<Property> BuildPropertyArray() override;
  std::string GetOwnFile() const override { return file_.GetPath(); }

  std::string GetPathName() const { return ResolveLogPath(home_dir_, Config.File); }
  bool Open();
  bool TryLock() { return !IsParentsFile(file_.GetPath()) && file_.TryLock(); }
  void Rotate();

  const std::string home_dir_;
  FileIo file_;
  bool is_locked_ = true;
  std::time_t last_look_ = 0;  // At whether the file is still in its place.
  std::string line_;           // Kept for its memory.
};

// A file and its one older generation.
inline constexpr uint32_t kFileGenerations = 2;
inline constexpr char kOlderGenerationSuffix[] = ".bak";

// Whether an open file has outgrown its limit or, with `one_day`, was found to be of another day.
bool IsDueForRotation(FileIo& file, uint32_t max_size, bool one_day);

// Renames a file to its older generation, whose former self is removed. Failures are panic messages
// in the name of `backend`. False when the file is still in its place.
bool MoveToOlderGeneration(const std::string& path, const char* backend);

}  // namespace Logging
