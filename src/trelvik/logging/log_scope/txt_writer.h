#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "trelvik/logging/backends/file_io.h"
#include "trelvik/logging/log_scope/writer.h"

namespace Logging {

// Writes plain text, straight to the file. A file passes its size limit by less than one event.
// With kCompressRotated, files from 1 up end in ".gz" and are compressed in the background.
class TxtWriter final : public LogScopeBackend::LogWriter {
 public:
  TxtWriter(std::string home, LogScopeBackend& backend);

  void ApplyConfig() override;
  bool Open() override;
  void Write(Batch& batch) override;
  void Close() override { file_.Close(); }
  // Lines of a plain file are counted as FileIo::Read does.
  LoggingResult ReadLog(int lines, std::string& text, uint32_t number) override;
  std::string GenerateName(uint32_t number) const override;

 private:
  void OnFirstLogRenamed(const std::string& path) override;

  bool IsCompressed(uint32_t number) const { return compress_rotated_ && number > 0; }
  // Negative after a failure.
  int64_t GetSize() const;

  // These answer whether writing can go on.
  bool WriteText(std::string_view text);
  bool RotateOneDayLogs();
  bool RotateFullLogs(int64_t size, int64_t limit);
  bool StartNewFile(bool log_is_full);

  const bool compress_rotated_;
  FileIo file_;
  uint32_t patience_ = kPatience;  // None once it has waited in vain.
};

}  // namespace Logging
