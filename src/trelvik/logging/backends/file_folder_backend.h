#pragma once

#include <ctime>
#include <string>
#include <string_view>
#include <utility>

#include "trelvik/logging/backends/backend.h"
#include "trelvik/logging/backends/file_io.h"
#include "trelvik/logging/backends/retention.h"

namespace Logging {

// Keeps a folder of log files, which must exist. An event of "channel#hive" is appended to
// <prefix><hive>.<extension>, which starts afresh once it has reached the size limit; one without a
// hive is dropped. With a configured file, all events go to that one instead, without a size limit;
// the channel empties it when it first opens it. Retention deletes old files in either case, but
// none without a prefix or an extension to know them by.
class FileFolderBackend final : public BaseBackend<FileFolderConfig, BF_SERIALIZE> {
 public:
  explicit FileFolderBackend(std::string home_dir) : home_dir_(std::move(home_dir)) {}

  void StopChannel() override;
  // Only index 0 names a file: the configured one.
  LoggingResult ReadLog(int lines, std::string& text, int index) override;
  LoggingResult CreateSubchannel(const char* name, const char* parameter,
                                 std::string& subchannel) override;

 private:
  void HandleEvent(LogEvent& event) override;
  LoggingResult ApplyConfig(const char* channel) override;
  std::vector<Property> BuildPropertyArray() override;

  // Ends in '/'.
  std::string GetFolder() const;
  std::string GetPathName() const;
  bool OpenTheOneFile();
  bool OpenHiveFile(std::string_view hive);

  const std::string home_dir_;
  FileIo file_;
  std::time_t last_look_ = 0;  // At whether the folder is still in its place.
  std::string line_;           // Kept for its memory.
  Retention retention_;
};

}  // namespace Logging
