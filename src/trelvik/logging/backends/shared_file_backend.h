#pragma once

#include <string>
#include <utility>

#include "trelvik/logging/backends/backend.h"
#include "trelvik/logging/backends/file_io.h"

namespace Logging {

// Appends lines to a file that other processes and channels write too. The file is open and locked
// for one line at a time; a line that cannot have the lock within the timeout is lost. The writer
// whose line makes the file too large, or is the first of a new day, makes it the older generation.
class SharedFileBackend final : public BaseBackend<SharedFileConfig, BF_SERIALIZE> {
 public:
  explicit SharedFileBackend(std::string home_dir) : home_dir_(std::move(home_dir)) {}

  LoggingResult GetProperty(std::string_view name, std::string& value) override;
  // Index 1 is the older generation.
  LoggingResult ReadLog(int lines, std::string& text, int index) override;

 private:
  void HandleEvent(LogEvent& event) override;
  LoggingResult ApplyConfig(const char* channel) override;
  std::vector<Property> BuildPropertyArray() override;

  // Empty for a generation that is not kept.
  std::string GetPathName(uint32_t index) const;

  const std::string home_dir_;
  std::string line_;  // Kept for its memory.
};

}  // namespace Logging
