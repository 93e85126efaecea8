#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "trelvik/logging/backends/log_day.h"
#include "trelvik/logging/backends/log_place.h"
#include "trelvik/logging/host/private_fd.h"
#include "trelvik/logging/log_scope/gz_io.h"
#include "trelvik/logging/log_scope/writer.h"

namespace Logging {

// Writes a chain of small gzip members (docs/log-files.md), so that a crash damages only the last.
// Opening the file puts what can still be inflated of that one into a sound member. A file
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
  void Close() override;
  // Ends the member, if it holds text, and rotates when that is due.
  void Flush() override;
  LoggingResult ReadLog(int lines, std::string& text, uint32_t number) override;
  std::string GenerateName(uint32_t number) const override;

 private:
  void StartIo();
  void Rotate();
  // Both tell the self-trace why.
  bool IsRotationDue();
  bool IsOfAnotherDay();
  void ReplaceDamagedChunk();
  void WriteRestoredText();
  // Negative after a failure.
  int64_t GetLogSize() const;

  // These report their failures and answer whether they succeeded.
  bool Lock();
  bool Verify();
  bool BeginChunk();
  void AddToChunk(std::string_view text);
  bool CompleteChunk();
  bool RemoveDamagedChunk();
  bool Truncate(int64_t size);

  const std::string name_;  // Of file 0, for messages.
  LogPlace place_;
  PrivateFd file_;
  LogDay day_;
  bool is_patient_ = true;  // Until it has waited for the lock in vain.
  std::string restored_text_;
  GzStream chunk_;
  int64_t chunk_start_ = 0;
  std::string chunk_text_;  // Until the disk has it.
  bool has_taken_all_ = true;
};

}  // namespace Logging
