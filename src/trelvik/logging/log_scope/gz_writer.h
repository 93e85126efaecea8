#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

#include "trelvik/logging/host/private_fd.h"
#include "trelvik/logging/log_scope/gz_io.h"
#include "trelvik/logging/log_scope/writer.h"

namespace Logging {

// Writes a chain of small gzip members (docs/log-files.md), so that a crash damages only the last.
// Opening the file cuts that one away and logs its text again, as far as it can be inflated. A file
// passes its size limit by at most one member.
//
// Between calls it either has the file locked and a member open at its end, or is closed; then the
// next Flush tries to open it.
class GzWriter final : public LogScopeBackend::LogWriter {
 public:
  GzWriter(std::string home, LogScopeBackend& backend);
  ~GzWriter() override { Close(); }

  void ApplyConfig() override;
  bool Open() override;
  void Write(Batch& batch) override;
  // Ends the member, if it holds text, and rotates when that is due.
  void Flush() override;
  LoggingResult ReadLog(int lines, std::string& text, uint32_t number) override;
  std::string GenerateName(uint32_t number) const override;

 private:
  void StartIo();
  void Rotate();
  void Close();
  // Tells the self-trace why.
  bool IsRotationDue() const;
  void ReplaceDamagedChunk();
  // Negative after a failure.
  int64_t GetLogSize() const;

  // These report their failures and answer whether they succeeded.
  bool Lock();
  bool Verify();
  bool BeginChunk();
  bool CompleteChunk();
  bool RemoveDamagedChunk();
  bool Truncate(int64_t size);

  const std::string name_;  // Of file 0, for messages.
  PrivateFd file_;
  std::time_t last_write_time_ = 0;  // As the file had it when it was opened.
  GzStream chunk_;
  int64_t chunk_start_ = 0;
  size_t chunk_length_ = 0;  // Of its text.
};

}  // namespace Logging
