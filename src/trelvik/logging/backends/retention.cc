#include "trelvik/logging/backends/retention.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <span>
#include <utility>

#include "trelvik/logging/backends/file_io.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/host/contain.h"
#include "trelvik/logging/host/threads.h"

namespace Logging {
namespace {

constexpr uint32_t kPauseMilliseconds = 30'000;

}  // namespace

void Retention::Start(const std::string& home_dir, const FileFolderConfig& config) {
  home_dir_ = home_dir;
  folder_ = config.Folder;
  prefix_ = config.Prefix;
  extension_ = config.Extension;
  max_files_ = config.MaxFiles;
  max_age_ = config.MaxAge;
  scan_period_ = config.ScanPeriod;
  started_ = true;
  if (IsLimited() && !KnowsItsFiles()) {
    LogTrace("FileFolderBackend(%s): without prefix and extension, nothing is removed",
             folder_.c_str());
  }
  StartThreadIfNeeded();
}

void Retention::StartThreadIfNeeded() {
  if (!started_ || !IsLimited() || !KnowsItsFiles() || worker_.joinable()) return;
  stop_event_.Reset();
  worker_ = CreateChannelThread([this] { WorkerFunc(); });
}

void Retention::SetMaxFiles(uint32_t max_files) {
  max_files_ = max_files;
  StartThreadIfNeeded();
}

void Retention::SetMaxAge(uint32_t max_age) {
  max_age_ = max_age;
  StartThreadIfNeeded();
}

void Retention::Stop() {
  started_ = false;
  stop_event_.Set();
  if (worker_.joinable()) worker_.join();
}

void Retention::WorkerFunc() {
  using Clock = std::chrono::steady_clock;
  while (true) {
    last_scan_ = std::time(nullptr);
    Contain([this] { ApplyRetentionRules(); });
    const Clock::time_point scanned = Clock::now();
    do {
      if (stop_event_.Wait(kPauseMilliseconds)) return;
    } while (Clock::now() - scanned < std::chrono::milliseconds(scan_period_.load()));
  }
}

void Retention::ApplyRetentionRules() {
  // Held, since another user may swap the path for that of somebody else's files.
  const OpenFolder folder = LogPlace::FindFolder(ResolveLogPath(home_dir_, folder_));
  if (!folder) return;
  const uint32_t max_files = max_files_;
  std::vector<FoundFile> files;
  EnumerateFiles(folder.PathOf(""), prefix_, extension_, [&](const FoundFile& file) {
    if (stop_event_.Wait(0)) return false;
    if (IsTooOld(file)) {
      folder.Remove(file.Name);
      LogTraceAsync("FileFolderBackend(%s): remove %s (old)", folder_.c_str(), file.Name.c_str());
    } else if (max_files != kNoLimit) {
      files.push_back(file);
    }
    return true;
  });
  file_count_ = RemoveOldestFiles(folder, std::move(files), max_files);
}

bool Retention::IsTooOld(const FoundFile& file) const {
  const uint32_t max_age = max_age_;
  const std::chrono::duration<double> age(std::difftime(last_scan_, file.ModificationTime));
  return max_age != kNoLimit && age > std::chrono::hours(max_age);
}

size_t Retention::RemoveOldestFiles(const OpenFolder& folder, std::vector<FoundFile> files,
                                    uint32_t max_files) const {
  size_t left = files.size();
  if (left <= max_files) return left;
  std::ranges::sort(files, {}, &FoundFile::ModificationTime);
  for (const FoundFile& file : std::span(files).first(files.size() - max_files)) {
    const char* name = file.Name.c_str();
    LogTraceAsync("FileFolderBackend(%s): remove %s (too many files)", folder_.c_str(), name);
    if (folder.Remove(file.Name) == 0) {
      --left;
    } else {
      LogTraceAsync("unable to delete %s. Error %i", name, errno);
    }
  }
  return left;
}

}  // namespace Logging
