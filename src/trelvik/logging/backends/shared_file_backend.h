#pragma once

#include <string>
#include <utility>

#include "trelvik/logging/backends/backend.h"
#include "trelvik/logging/backends/file_io.h"

namespace Logging {

// Appends lines to a file that other processes and channels write too. The file is open and locked
// for one line at a time. The writer whose line makes the file too large, or is the first of a new
// day, makes it the older generation.
//
// Whoever may read the file can also keep it locked. So once the timeout has passed in vain, lines
// are appended without waiting, and only those that still get the lock lead to a rotation.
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
  bool waits_for_lock_ = true;
  std::string line_;  // Kept for its memory.
};

}  // namespace Logging
