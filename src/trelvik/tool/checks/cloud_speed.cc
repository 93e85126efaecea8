#include "trelvik/tool/checks/cloud_speed.h"

#include <algorithm>
#include <cstdio>
#include <utility>
#include <vector>

#include "trelvik/core/random/random.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/check_file_object.h"
#include "trelvik/tool/console/messages.h"
#include "trelvik/tool/console/progress_line.h"

namespace Tool {
namespace {

using FileUtils::CheckFileObject;
using Logging::kInformation;
using std::chrono::milliseconds;
using TimePoint = std::chrono::steady_clock::time_point;

constexpr char kTestFile[] = "TESTDATA.DAT";

constexpr int64_t kMiB = 1 << 20;
constexpr int64_t kSmallestTest = 1024 * kMiB;
constexpr int64_t kLargestTest = 4096 * kMiB;
constexpr int64_t kWriteSize = kMiB;
constexpr int64_t kFlushInterval = 128 * kMiB;
constexpr int64_t kReadSize = 4 * kMiB;

// Bytes moved in some time.
struct Transfer {
  bool HasSpeed() const { return time >= milliseconds(1); }
  std::string Speed() const { return FileSizeToString(bytes * 1000 / time.count()); }

  int64_t bytes;
  milliseconds time;
};

void ReportSpeed(const char* kind, const Transfer& transfer) {
  if (!transfer.HasSpeed()) return;
  Log(LOG_TAG, kInformation, "Average %s speed: %s/s", kind, transfer.Speed().c_str());
}

class SpeedTest {
 public:
  SpeedTest(std::unique_ptr<rio_file> file, const SpeedTestLimits& limits,
            const SpeedTestClock& now)
      : file_(std::move(file)), limits_(limits), now_(now), created_(now()) {}

  void Run(int64_t size) {
    RandomizeBuffer();
    const Transfer written = Write(size);
    Transfer read{};
    try {
      read = Read(written.bytes);
    } catch (...) {
      ReportSpeed("write", written);
      throw;
    }
    file_.reset();

    Log(LOG_TAG, kInformation, "File size: %s", FileSizeToString(written.bytes).c_str());
    ReportSpeed("write", written);
    if (read.bytes == 0) {
      Warn(LOG_TAG,
           Core::FormatString(TEXT_TOOL_NO_TIME_TO_READ, Since(created_) / std::chrono::seconds(1),
                              limits_.EndOfReading.count()));
    } else {
      ReportSpeed("read", read);
    }
  }

 private:
  milliseconds Since(TimePoint start) const {
    return std::chrono::floor<milliseconds>(now_() - start);
  }

  // Random, so that no compression on the way can flatter the link.
  void RandomizeBuffer() {
    buffer_.resize(kFlushInterval);
    const std::string size = FileSizeToString(std::ssize(buffer_));
    Log(LOG_TAG, kInformation, "Fill memory buffer (%s) with random data...", size.c_str());
    const TimePoint start = now_();
    if (!Randomize(buffer_.data(), buffer_.size())) throw FileError(LINE_TAG, kFileReadError);
    const Transfer filled{std::ssize(buffer_), Since(start)};
    if (filled.HasSpeed()) {
      Log(LOG_TAG, Logging::kDebug, "Random speed %s/s (block size: %s)", filled.Speed().c_str(),
          size.c_str());
    }
    Log(LOG_TAG, kInformation, "Fill memory buffer (%s) with random data...OK", size.c_str());
  }

  Transfer Write(int64_t size) {
    const TimePoint start = now_();
    Log(LOG_TAG, kInformation, "Starting writing test...");
    ProgressLine progress;
    int64_t written = 0;
    // However late it is, the first one tells whether the storage takes anything.
    while (written == 0 ||
           (written + kWriteSize <= size && Since(created_) < limits_.EndOfWriting)) {
      file_->Write(buffer_.data(), kWriteSize);
      CheckFileObject(LINE_TAG, *file_);
      progress.Transferred();
      written += kWriteSize;
      if (written % kFlushInterval == 0) FileFlush(progress);
    }
    if (written % kFlushInterval != 0) FileFlush(progress);
    file_->Seek(0);
    return {written, Since(start)};
  }

  void FileFlush(ProgressLine& progress) {
    file_->Flush();
    CheckFileObject(LINE_TAG, *file_);
    progress.Flushed();
  }

  Transfer Read(int64_t size) {
    Log(LOG_TAG, kInformation, "Starting reading test...");
    CheckFileObject(LINE_TAG, *file_);
    const TimePoint start = now_();
    ProgressLine progress;
    int64_t read = 0;
    while (read < size && Since(created_) < limits_.EndOfReading) {
      const int64_t chunk = std::min(size - read, kReadSize);
      file_->Read(buffer_.data(), chunk);
      CheckFileObject(LINE_TAG, *file_);
      progress.Transferred();
      read += chunk;
    }
    const Transfer transfer{read, Since(start)};
    progress.End();
    return transfer;
  }

  std::unique_ptr<rio_file> file_;
  const SpeedTestLimits& limits_;
  const SpeedTestClock& now_;
  TimePoint created_;
  std::vector<uint8_t> buffer_;
};

void RemoveTestFile(rio_dir& dir) {
  dir.Remove(Common::Widen(kTestFile));
  const Common::Error error = dir.TakeError();
  if (!error) return;
  Logging::LogError(Logging::kDebug, error);
  Warn(LOG_TAG, Core::FormatString(TEXT_TOOL_TEST_FILE_NOT_DELETED, kTestFile));
}

void RemoveLeftoverFile(rio_dir& dir) {
  if (const auto entry = dir.GetIterator(Common::Widen(kTestFile)); !entry || entry->HasError()) {
    return;
  }
  Log(LOG_TAG, kInformation, "Found test file %s. Attempt to delete the it...", kTestFile);
  RemoveTestFile(dir);
}

void DeleteFile(rio_dir& dir) {
  Log(LOG_TAG, kInformation, "Attempt to delete the file %s from the cloud storage", kTestFile);
  RemoveTestFile(dir);
}

// Returns the free bytes.
int64_t ReportSpace(rio_dir& root) {
  int64_t total = 0;
  int64_t free = 0;
  int64_t available = 0;
  root.GetDriveSize(total, free, available);
  Common::ThrowIfFailed(root.TakeError());
  Log(LOG_TAG, kInformation, "Cloud storage space info:");
  Log(LOG_TAG, kInformation, "Total: %s", FileSizeToString(total).c_str());
  Log(LOG_TAG, kInformation, "Free: %s", FileSizeToString(free).c_str());
  if (available < 0) {
    Log(LOG_TAG, Logging::kWarning,
        "Available value is below zero, probably read-only certificate");
  } else {
    Log(LOG_TAG, kInformation, "Available: %s", FileSizeToString(available).c_str());
  }
  return free;
}

void ReportLowSpace(int64_t free) {
  Log(LOG_TAG, Logging::kWarning,
      "Speed test is skipped. Free space on storage is low ( %s). Please free up space. We need at "
      "least %s",
      FileSizeToString(free).c_str(), FileSizeToString(kSmallestTest).c_str());
  // Who has that much already would be left puzzled.
  if (free >= kSmallestTest) {
    Warn(LOG_TAG,
         Core::FormatString(TEXT_TOOL_TEST_TAKES_HALF, FileSizeToString(2 * kSmallestTest)));
  }
}

std::unique_ptr<rio_file> CreateTestFile(rio_dir& dir) {
  Log(LOG_TAG, kInformation, "Create temporary file on cloud storage...");
  auto file = dir.Create(Common::Widen(kTestFile), lock_mode::whole_file, nullptr);
  CheckFileObject(LINE_TAG, file.get(), dir);
  Log(LOG_TAG, kInformation, "Create temporary file on cloud storage...OK");
  return file;
}

}  // namespace

void TestCloudSpeed(rio_dir& root, const SpeedTestLimits& limits, const SpeedTestClock& now) {
  const auto dir = root.OpenDir(kSpeedTestDir);
  CheckFileObject(LINE_TAG, dir.get(), root);
  RemoveLeftoverFile(*dir);

  const int64_t free = ReportSpace(root);
  const int64_t size = std::min(free / 2, kLargestTest);
  if (size < kSmallestTest) {
    ReportLowSpace(free);
    return;
  }

  Log(LOG_TAG, kInformation, "Starting speed test. Please wait %d seconds.",
      static_cast<int>(limits.EndOfReading.count()));
  auto file = CreateTestFile(*dir);
  // The service refuses to delete an open file; SpeedTest has closed it on either way out.
  try {
    SpeedTest(std::move(file), limits, now).Run(size);
  } catch (...) {
    DeleteFile(*dir);
    throw;
  }
  DeleteFile(*dir);
}

std::string FileSizeToString(int64_t bytes) {
  constexpr double kStep = 1024;
  if (bytes < kStep) return std::to_string(bytes);
  auto size = static_cast<double>(bytes);
  char text[64] = "";
  for (const char* unit : {"kB", "MB", "GB", "TB", "PB", "EB"}) {
    size /= kStep;
    std::snprintf(text, sizeof text, "%g %s", size, unit);
    if (size < kStep) break;
  }
  return text;
}

}  // namespace Tool
