#pragma once

#include <atomic>
#include <cstdint>
#include <ctime>
#include <string>
#include <thread>
#include <vector>

#include "trelvik/core/threads/event.h"
#include "trelvik/file/posix/open_folder.h"
#include "trelvik/logging/host/enumerate_files.h"
#include "trelvik/logging/vocabulary/channel_config.h"

namespace Logging {

// The thread that keeps the folder of a file-folder channel within its limits. Among the files with
// the channel's prefix and extension it deletes those that are too old, then the oldest of too
// many. Without either it could not tell them from other people's, and deletes nothing. It scans
// when it starts, and then at most 30 seconds after each period has run out.
class Retention {
 public:
  ~Retention() { Stop(); }

  // Takes over the limits. The thread, which must not be running, starts with the first of them.
  void Start(const std::string& home_dir, const FileFolderConfig& config);
  // Interrupts a scan and waits for the thread.
  void Stop();

  // How many files the last scan left, when there is a limit on that, and when it began.
  uint32_t GetFileCount() const { return file_count_; }
  std::time_t GetLastScan() const { return last_scan_; }

  // Change the configuration's settings, also while the thread runs.
  void SetMaxFiles(uint32_t max_files);
  void SetMaxAge(uint32_t max_age);
  void SetScanPeriod(uint32_t scan_period) { scan_period_ = scan_period; }

 private:
  bool IsLimited() const { return max_files_ != kNoLimit || max_age_ != kNoLimit; }
  bool KnowsItsFiles() const { return !prefix_.empty() || !extension_.empty(); }
  void StartThreadIfNeeded();
  void WorkerFunc();
  void ApplyRetentionRules();
  bool IsTooOld(const FoundFile& file) const;
  // Answers how many are left.
  size_t RemoveOldestFiles(const OpenFolder& folder, std::vector<FoundFile> files,
                           uint32_t max_files) const;

  bool started_ = false;
  std::atomic<uint32_t> max_files_ = kNoLimit;
  std::atomic<uint32_t> max_age_ = kNoLimit;
  std::atomic<uint32_t> scan_period_ = 0;
  std::string home_dir_;
  std::string folder_;
  std::string prefix_;
  std::string extension_;
  std::atomic<uint32_t> file_count_ = 0;
  std::atomic<std::time_t> last_scan_ = 0;
  Event stop_event_{/*manual_reset=*/true, /*signalled=*/false};
  std::thread worker_;
};

}  // namespace Logging
