#pragma once

#include <optional>
#include <string>
#include <utility>

#include "trelvik/logging/backends/backend.h"
#include "trelvik/logging/backends/shared_file.h"

namespace Logging {

// Appends each line to a SharedFile.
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
  std::string path_;  // A date in it is that of the configuration.
  std::optional<SharedFile> file_;
  std::string line_;  // Kept for its memory.
};

}  // namespace Logging
