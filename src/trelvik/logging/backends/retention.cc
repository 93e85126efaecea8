#include "trelvik/logging/backends/retention.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <span>
#include <utility>

#include "trelvik/logging/backends/file_io.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/host/contain.h"
#include "trelvik/logging/host/paths.h"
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
  StartThreadIfNeeded();
}

void Retention::StartThreadIfNeeded() {
  const bool limited = max_files_ != kNoLimit || max_age_ != kNoLimit;
  if (!started_ || !limited || worker_.joinable()) return;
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
  const std::string folder = JoinPaths(ResolveLogPath(home_dir_, folder_), "");
  // A symbolic link in the folder's place would turn the rules on somebody else's files.
  if (!FileIo::PreCheckFile(folder)) return;
  const uint32_t max_files = max_files_;
  std::vector<FoundFile> files;
  EnumerateFiles(folder, prefix_, extension_, [&](const FoundFile& file) {
    if (stop_event_.Wait(0)) return false;
    if (!RemoveIfTooOld(file) && max_files != kNoLimit) files.push_back(file);
    return true;
  });
  file_count_ = RemoveOldestFiles(std::move(files), max_files);
}

bool Retention::RemoveIfTooOld(const FoundFile& file) const {
  const uint32_t max_age = max_age_;
  const std::chrono::duration<double> age(std::difftime(last_scan_, file.ModificationTime));
  if (max_age == kNoLimit || age <= std::chrono::hours(max_age)) return false;
  std::remove(file.Path.c_str());
  LogTraceAsync("FileFolderBackend(%s): remove %s (old)", folder_.c_str(), file.Path.c_str());
  return true;
}

size_t Retention::RemoveOldestFiles(std::vector<FoundFile> files, uint32_t max_files) const {
  size_t left = files.size();
  if (left <= max_files) return left;
  std::ranges::sort(files, {}, &FoundFile::ModificationTime);
  for (const FoundFile& file : std::span(files).first(files.size() - max_files)) {
    const char* path = file.Path.c_str();
    LogTraceAsync("FileFolderBackend(%s): remove %s (too many files)", folder_.c_str(), path);
    if (std::remove(path) == 0) {
      --left;
    } else {
      LogTraceAsync("unable to delete %s. Error %i", path, errno);
    }
  }
  return left;
}

}  // namespace Logging
