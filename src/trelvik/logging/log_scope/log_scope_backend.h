#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "trelvik/logging/backends/backend.h"
#include "trelvik/logging/log_scope/text_queue.h"

namespace Logging {

// A buffered channel with a numbered set of rotating files (docs/log-files.md). A logging thread
// only queues its line, and waits at 8 MiB; the thread of LogScopeManager hands the queue to the
// channel's writer. A critical event and FlushBuffers return when all that came before them is in
// the file.
//
// A forked child leaves the files to its parent while that runs. It first gives the parent 3
// seconds to end, and keeps its lines in memory meanwhile. After that time, at 1 MiB, at a critical
// event, at its end and when FlushBuffers asks for it, it writes them to a file that all such
// children share. Once the parent has ended it uses the files themselves, but has them open and
// locked only while it writes: its program may be started anew.
class LogScopeBackend final : public BaseBackend<LogScopeConfig, BF_SERIALIZE> {
 public:
  class LogWriter;

  explicit LogScopeBackend(std::string home_dir);
  ~LogScopeBackend() override;

  // Writes what is queued and closes the file. Later events are dropped.
  void StopChannel() override;
  void FlushBuffers() override;

  // Both answer kResultNoWriter for the files of a channel that is disabled or stopped.
  LoggingResult ReadLog(int lines, std::string& text, int index) override;
  LoggingResult GetProperty(std::string_view name, std::string& value) override;

  // For the writer: queues text like an event's line, and a diagnostic line under OF_DEBUG.
  void AppendString(std::string_view text);
  [[gnu::format(printf, 2, 3)]] void DbgPrint(const char* format, ...);

  // For LogScopeManager: this channel's turn, in a timed round or one that somebody asked for.
  void WorkerFunc(bool timed);

 private:
  using Clock = std::chrono::steady_clock;

  void HandleEvent(LogEvent& event) override;
  LoggingResult ApplyConfig(const char* channel) override;
  std::vector<Property> BuildPropertyArray() override;
  std::string GetOwnFile() const override;

  void ChoosePrefix();
  LoggingResult StartWriter();
  // Without ending a child's wait for its parent.
  void FlushIfPossible();
  // Ends that wait too, but not before a parent that is just ending had a moment for it.
  void FlushPatiently();
  TextQueue::Ticket RequestFlush();
  void WriteBatches(void (LogWriter::*write)(Batch&));
  void WriteDataOfChild();
  bool CanGoOnWaitingForParent() const;
  bool ParentHasFiles() const;
  void TraceStatistics();

  std::string home_dir_;
  std::string channel_;
  TextQueue queue_;
  std::string line_;  // Kept for its memory.
  std::atomic<uint32_t> read_count_ = 0;
  std::atomic<bool> takes_self_trace_ = false;
  std::atomic<Clock::time_point> parents_deadline_ = Clock::time_point();
  Clock::time_point statistics_time_ = Clock::now();

  // The manager's thread uses these, and never Config: that is replaced while the old writer still
  // has text to write.
  std::unique_ptr<LogWriter> writer_;
  bool debug_ = false;
  Clock::time_point last_flush_;
};

}  // namespace Logging
