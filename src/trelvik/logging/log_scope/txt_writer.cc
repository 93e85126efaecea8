#include "trelvik/logging/log_scope/txt_writer.h"

#include <cerrno>
#include <cinttypes>
#include <utility>

#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/host/local_time.h"
#include "trelvik/logging/log_scope/gz_compressor.h"
#include "trelvik/logging/log_scope/gz_io.h"

namespace Logging {

TxtWriter::TxtWriter(std::string home, LogScopeBackend& backend)
    : LogWriter(std::move(home), backend),
      compress_rotated_(backend.GetConfig().Compression == LogScopeConfig::kCompressRotated) {}

void TxtWriter::ApplyConfig() {
  if (Open()) DarnHoles();
}

bool TxtWriter::Open() {
  file_.CloseIfReplaced();
  if (file_.IsOpen()) return true;
  const bool opened = file_.OpenOwn(GetPathName(0), /*append=*/true, patience_);
  patience_ = opened ? kPatience : 0;
  return opened;
}

void TxtWriter::Write(Batch& batch) {
  if (!Open()) return;
  if (!file_.IsFile()) {
    WriteText(batch.GetNextChunk(SIZE_MAX));
    return;
  }
  if (BeginsEachDay() && file_.IsOfAnotherDay() && file_.IsInPlace() && !RotateOneDayLogs()) return;
  const int64_t limit = GetSizeLimit();
  while (!batch.Empty()) {
    int64_t size = GetSize();
    if (size < 0) return;
    if (size < limit) {
      const std::string_view chunk = batch.GetNextChunk(limit - size);
      if (!WriteText(chunk)) return;
      size += std::ssize(chunk);
      if (batch.Empty() && size <= limit) return;
    }
    if (file_.IsInPlace()) {
      if (!RotateFullLogs(size, limit)) return;
    } else if (!file_.GoOn(GetPathName(0), /*log_is_full=*/true)) {
      // What has the name now may be another process's live log.
      file_.Close();
      if (!file_.OpenOwn(GetPathName(0), /*append=*/true)) return;
      continue;
    }
    // One that can neither be left nor emptied grows.
    if (GetSize() >= limit) WriteText(batch.GetNextChunk(SIZE_MAX));
  }
}

bool TxtWriter::WriteText(std::string_view text) {
  const FileIo::WriteResult result = file_.TryWrite(text);
  if (result == FileIo::WriteResult::kFailed) PanicMessage("TxtWriter: write error %i", errno);
  if (result == FileIo::WriteResult::kStalled) PanicMessage("TxtWriter: write returned 0");
  return result == FileIo::WriteResult::kDone;
}

int64_t TxtWriter::GetSize() const {
  const int64_t size = file_.GetSize();
  if (size < 0) PanicMessage("TxtWriter: _lseek error %i", errno);
  return size;
}

bool TxtWriter::RotateOneDayLogs() {
  LogTraceAsync("TxtWriter(%s): Rotate logs. day=%i prev=%i", GetPathName(0).c_str(),
                ToLocalTime(CurrentTime()).tm_mday, ToLocalTime(file_.GetDate()).tm_mday);
  return StartNewFile(/*log_is_full=*/false);
}

bool TxtWriter::RotateFullLogs(int64_t size, int64_t limit) {
  LogTraceAsync("TxtWriter(%s): Rotate logs. size=%" PRId64 " max=%" PRId64, GetPathName(0).c_str(),
                size, limit);
  return StartNewFile(/*log_is_full=*/true);
}

bool TxtWriter::StartNewFile(bool log_is_full) {
  const std::lock_guard lock(rotation_lock_);
  file_.MakeNext();
  RotateLogs(file_.GetPlace());
  return file_.OpenNext(log_is_full);
}

void TxtWriter::OnFirstLogRenamed(const std::string& path) {
  if (compress_rotated_) GzCompressor::Schedule(path, path + ".tmp");
}

LoggingResult TxtWriter::ReadLog(int lines, std::string& text, uint32_t number) {
  const std::lock_guard lock(rotation_lock_);
  const std::string path = GetPathName(number);
  return IsCompressed(number) ? ReadGzLog(path, lines, text) : FileIo::Read(path, lines, text);
}

std::string TxtWriter::GenerateName(uint32_t number) const {
  return LogWriter::GenerateName(number) + (IsCompressed(number) ? kGzSuffix : "");
}

}  // namespace Logging
