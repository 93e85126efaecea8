#include "trelvik/logging/log_scope/writer.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "platform/open_file_lock.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/log_scope/gz_compressor.h"

namespace Logging {
namespace {

constexpr size_t kMaxNameLength = 255;
// A child that ends must not wait long for whoever keeps the children's file locked.
constexpr uint32_t kForkedTimeout = 1000;
// How many numbers may be missing before the search for more files ends: without a limit on the
// number of files, it would have four billion to try.
constexpr uint32_t kMaxMissingFiles = 1000;

// With either of the locks that writers take.
bool IsLocked(const OpenFolder& folder, const std::string& name) {
  constexpr int kFlags = O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
  const Platform::UniqueFd file(openat(folder.Descriptor(), name.c_str(), kFlags));
  if (!file) return errno != ENOENT;
  return flock(file.Get(), LOCK_EX | LOCK_NB) != 0 || !Platform::LockOpenFile(file.Get());
}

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

uint32_t LogWriter::DarnHoles(const OpenFolder& folder) {
  // A compression ends by replacing file 1, whichever file has that number by then.
  GzCompressor::WaitFor(GetPathName(1));
  const uint32_t max_files = max_files_;
  uint32_t hole = 1;
  for (uint32_t number = 1; number < max_files && number - hole < kMaxMissingFiles; ++number) {
    const std::string name = GenerateName(number);
    struct stat status {};
    if (Platform::StatEntry(folder.Descriptor(), name, status) != 0) {
      if (errno == ENOENT) continue;
      break;
    }
    if (number != hole && folder.Rename(name, GenerateName(hole)) != 0) break;
    ++hole;
  }
  return hole;
}

void LogWriter::RotateLogs(const LogPlace& place) {
  // Held, since another user may swap the path for that of somebody else's files. When file 0 is
  // behind a link, it is the link that moves up.
  struct stat home {};
  struct stat held {};
  const bool is_home = stat(home_.c_str(), &home) == 0 &&
                       fstat(place.GetFolder().Descriptor(), &held) == 0 && IsSameEntry(home, held);
  const OpenFolder other = is_home ? OpenFolder() : LogPlace::FindFolder(home_);
  const OpenFolder& folder = is_home ? place.GetFolder() : other;
  const uint32_t last = std::min(DarnHoles(folder), max_files_ - 1);
  if (folder.Remove(GenerateName(last)) != 0 && errno != ENOENT) {
    PanicMessage("LogScopeBackend: unable to remove %s. error %i", GetPathName(last).c_str(),
                 errno);
  }
  for (uint32_t number = last; number > 1; --number) RenameLog(folder, number - 1, number);
  const bool kept = last > 0 && RenameLog(folder, 0, 1);
  if (kept || last == 0) {
    folder.Rename(GenerateName(0) + FileIo::kNextSuffix, GenerateName(0));
  }
  RemoveLeftOvers(folder, last + 1);
  if (kept) OnFirstLogRenamed(GetPathName(1));
  backend_.ReportEvent(LOG_CHANNEL_EVENT_ROTATED, nullptr, 0);
}

bool LogWriter::RenameLog(const OpenFolder& folder, uint32_t from, uint32_t to) const {
  if (folder.Rename(GenerateName(from), GenerateName(to)) == 0) return true;
  if (errno != ENOENT) {
    PanicMessage("LogScopeBackend: unable to rename %s to %s. error %i", GetPathName(from).c_str(),
                 GetPathName(to).c_str(), errno);
  }
  return false;
}

void LogWriter::RemoveLeftOvers(const OpenFolder& folder, uint32_t count) const {
  const uint32_t max_files = max_files_;
  for (uint32_t number = max_files; folder.Remove(GenerateName(number)) == 0; ++number) {
  }
  const auto other_name = [this](uint32_t number) {
    const std::string plain = BuildName(std::to_string(number));
    return GenerateName(number) == plain ? plain + kGzSuffix : plain;
  };
  // They are older than all files of this compression, unless another process still writes them.
  if (IsLocked(folder, other_name(0))) return;
  for (uint32_t number = max_files - count; folder.Remove(other_name(number)) == 0; ++number) {
  }
}

}  // namespace Logging
