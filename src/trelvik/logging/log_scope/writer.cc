#include "trelvik/logging/log_scope/writer.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <utility>

#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/host/local_time.h"
#include "trelvik/logging/log_scope/gz_compressor.h"

namespace Logging {
namespace {

constexpr size_t kMaxNameLength = 255;
// A child that ends must not wait long for whoever keeps the children's file locked.
constexpr uint32_t kForkedTimeout = 1000;
// How many numbers may be missing before the search for more files ends: without a limit on the
// number of files, it would have four billion to try.
constexpr uint32_t kMaxMissingFiles = 1000;

}  // namespace

using LogWriter = LogScopeBackend::LogWriter;

LogWriter::LogWriter(std::string home, LogScopeBackend& backend)
    : backend_(backend),
      home_(std::move(home)),
      prefix_(backend.GetConfig().Prefix),
      extension_(backend.GetConfig().Extension),
      one_day_(backend.GetConfig().OneDay),
      max_size_(backend.GetConfig().MaxSize),
      max_files_(backend.GetConfig().MaxFiles) {}

std::string LogWriter::GenerateName(uint32_t number) const {
  return BuildName(std::to_string(number));
}

void LogWriter::WriteForked(Batch& batch) {
  forked_.Append(home_ + BuildName("forked"), batch.GetNextChunk(SIZE_MAX),
                 {max_size_, one_day_, kForkedTimeout});
}

std::string LogWriter::BuildName(const std::string& part) const {
  return (prefix_ + '.' + part + '.' + extension_).substr(0, kMaxNameLength);
}

int64_t LogWriter::GetSizeLimit() const {
  const uint32_t max_size = max_size_;
  return max_size == kNoLimit ? INT64_MAX : max_size;
}

bool LogWriter::IsOutdated(std::time_t last_write_time) const {
  return one_day_ && !IsToday(last_write_time);
}

uint32_t LogWriter::DarnHoles() {
  // A compression ends by replacing file 1, whichever file has that number by then.
  GzCompressor::WaitFor(GetPathName(1));
  const uint32_t max_files = max_files_;
  uint32_t hole = 1;
  for (uint32_t number = 1; number < max_files && number - hole < kMaxMissingFiles; ++number) {
    const std::string path = GetPathName(number);
    struct stat status {};
    if (stat(path.c_str(), &status) != 0) {
      if (errno == ENOENT) continue;
      break;
    }
    if (number != hole && std::rename(path.c_str(), GetPathName(hole).c_str()) != 0) break;
    ++hole;
  }
  return hole;
}

void LogWriter::RotateLogs(const std::string& next) {
  const uint32_t last = std::min(DarnHoles(), max_files_ - 1);
  const std::string oldest = GetPathName(last);
  if (std::remove(oldest.c_str()) != 0 && errno != ENOENT) {
    PanicMessage("LogScopeBackend: unable to remove %s. error %i", oldest.c_str(), errno);
  }
  for (uint32_t number = last; number > 1; --number) RenameLog(number - 1, number);
  const bool kept = last > 0 && RenameLog(0, 1);
  if (kept || last == 0) std::rename(next.c_str(), GetPathName(0).c_str());
  if (kept) OnFirstLogRenamed(GetPathName(1));
  backend_.ReportEvent(LOG_CHANNEL_EVENT_ROTATED, nullptr, 0);
}

bool LogWriter::RenameLog(uint32_t from, uint32_t to) const {
  const std::string source = GetPathName(from);
  const std::string target = GetPathName(to);
  if (std::rename(source.c_str(), target.c_str()) == 0) return true;
  if (errno != ENOENT) {
    PanicMessage("LogScopeBackend: unable to rename %s to %s. error %i", source.c_str(),
                 target.c_str(), errno);
  }
  return false;
}

}  // namespace Logging
