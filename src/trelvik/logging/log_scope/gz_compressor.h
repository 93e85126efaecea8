#pragma once

#include <condition_variable>
#include <deque>
#include <mutex>
#include <string>
#include <thread>

namespace Logging {

// Replaces files by their gzip form, one after the other, on a thread that runs while there is
// work. Any thread may call it.
class GzCompressor {
 public:
  // The copy is made as `target` and takes the place of `source` only once it is whole and on the
  // disk. After a failure the source is as it was.
  static void Schedule(std::string source, std::string target);
  // Returns when no task for that source is left.
  static void WaitFor(const std::string& source);
  // Waits for all tasks, and drops those that come later.
  static void Shutdown();

 private:
  struct Task {
    std::string Source;
    std::string Target;
  };

  static GzCompressor& Instance();

  // Works the queue off, giving the lock up for each task.
  void Drain(std::unique_lock<std::mutex>& lock);

  std::mutex queue_lock_;
  std::condition_variable task_done_;
  std::deque<Task> queue_;  // The first is in the works; so the thread ends when it is empty.
  bool stopping_ = false;
  std::thread compressor_;
};

}  // namespace Logging
