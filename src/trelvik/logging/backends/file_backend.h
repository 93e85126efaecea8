#pragma once

#include <ctime>
#include <string>
#include <utility>

#include "trelvik/logging/backends/backend.h"
#include "trelvik/logging/backends/file_io.h"

namespace Logging {

// Appends lines to one file, unbuffered, and keeps it open and locked. After the line that makes
// the file too large, or the first line of a new day, the file becomes the older generation and a
// new one begins. With a date in its name it just stays, and the new one has another name. A file
// that cannot be opened is tried again at every event. That somebody has deleted or renamed it is
// noticed within a second.
//
// A forked child writes along without the lock, which belongs to the program, also to one that is
// started anew. It rotates the file only while no such program runs.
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

  // A name with a date is another one each second.
  std::string MakePathName() const { return ResolveLogPath(home_dir_, Config.File); }
  std::string GetPathName() const { return file_.IsOpen() ? file_.GetPath() : MakePathName(); }
  bool Open(const std::string& path);
  void Rotate();
  void RotateInherited();

  const std::string home_dir_;
  FileIo file_;
  std::time_t last_look_ = 0;  // At whether the file is still in its place.
  std::string line_;           // Kept for its memory.
};

}  // namespace Logging
