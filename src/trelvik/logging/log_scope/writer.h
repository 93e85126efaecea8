#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>

#include "trelvik/logging/backends/shared_file.h"
#include "trelvik/logging/log_scope/batch.h"
#include "trelvik/logging/log_scope/log_scope_backend.h"

namespace Logging {

// Owns the files of a log scope: number 0 is being written, the highest number is the oldest.
//
// ApplyConfig comes first; after it, Write and Flush belong to the thread of LogScopeManager and
// the rest to anybody. Trouble with a file is a panic message: the text in hand is lost, and a
// later call tries again.
class LogScopeBackend::LogWriter : Common::NonCopyable {
 public:
  virtual ~LogWriter() = default;

  // Opens file 0, keeping what it holds.
  virtual void ApplyConfig() = 0;
  // The same, unless the file is open and still in its place. False when it cannot be had.
  virtual bool Open() = 0;
  // No event is split between two files.
  virtual void Write(Batch& batch) = 0;
  // Gives file 0 up to others until it is opened again.
  virtual void Close() = 0;
  // Makes all that was written readable in the file.
  virtual void Flush() {}
  // For a forked child whose parent has file 0: appends to a file beside it that all such children
  // share.
  void WriteForked(Batch& batch);
  // The last lines of a file, or all for a count below 1.
  virtual LoggingResult ReadLog(int lines, std::string& text, uint32_t number) = 0;

  // The name of a file, without and with its folder.
  virtual std::string GenerateName(uint32_t number) const;
  std::string GetPathName(uint32_t number) const { return home_ + GenerateName(number); }

  // Neither may be 0.
  void SetMaxSize(uint32_t max_size) { max_size_ = max_size; }
  void SetMaxFiles(uint32_t max_files) { max_files_ = max_files; }

 protected:
  static constexpr char kGzSuffix[] = ".gz";
  // For how long, in milliseconds, file 0 may be locked by a child of an earlier run, which gives
  // it up after each batch.
  static constexpr uint32_t kPatience = 200;

  // Copies what it needs of the back end's configuration. `home` ends in '/'.
  LogWriter(std::string home, LogScopeBackend& backend);

  // The size at which a file is full, and one that no file reaches when there is no limit.
  int64_t GetSizeLimit() const;
  bool BeginsEachDay() const { return one_day_; }

  // Both are for a writer that holds the lock on file 0, since the numbers are then its own.
  //
  // Closes gaps in the numbers from 1 up, and answers the first number that is free or beyond the
  // limit.
  uint32_t DarnHoles() { return DarnHoles(LogPlace::FindFolder(home_)); }
  // Moves every file up by one, at the cost of the oldest when the set is full. The one called
  // `<file 0>.next`, if there is one, becomes file 0. Then the set loses what is left of a larger
  // one, or of another compression. `place` is that of file 0.
  void RotateLogs(const LogPlace& place);

  // Sees file 0 under its new name.
  virtual void OnFirstLogRenamed(const std::string& /*path*/) {}

  LogScopeBackend& backend_;
  // Keeps a reader from the files while they are rotated.
  std::mutex rotation_lock_;

 private:
  uint32_t DarnHoles(const OpenFolder& folder);
  std::string BuildName(const std::string& part) const;
  bool RenameLog(const OpenFolder& folder, uint32_t from, uint32_t to) const;
  void RemoveLeftOvers(const OpenFolder& folder, uint32_t count) const;

  const std::string home_;
  const std::string prefix_;
  const std::string extension_;
  const bool one_day_;
  SharedFile forked_;
  std::atomic<uint32_t> max_size_;
  std::atomic<uint32_t> max_files_;
};

}  // namespace Logging
