#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include "libkiv_io/job.h"

struct kiv_process;

namespace kiv {

// Threads that run tasks in the order of submission, at most `limit` at once for each disk, so that
// one which has stopped answering keeps nobody from the others. All but the first thread are
// started as they are needed. Where the host has no more threads, tasks wait for one.
class WorkerPool {
 public:
  WorkerPool(kiv_process& process, std::size_t limit);

  // Starts the first thread, or throws std::system_error.
  void start();
  // The task must not throw. `disk` is a `kiv_disk`.
  void submit(std::function<void()> task, std::uint64_t disk = 0);
  // The tasks that no thread has begun.
  std::size_t queued();
  // Ends the threads; no task may be waiting. The pool can be used again afterwards.
  void stop();

  // While this exists, the calling thread, if it is a worker, does not count against a limit: what
  // it waits for may need another worker.
  class Absence {
   public:
    Absence();
    Absence(const Absence&) = delete;
    Absence& operator=(const Absence&) = delete;
    ~Absence();
  };

 private:
  struct Task {
    std::function<void()> run;
    std::uint64_t disk;
  };
  struct Disk {
    std::size_t tasks = 0;  // Running or ready, without those of absent threads.
    std::deque<Task> held_back;
  };

  void release(std::uint64_t disk);
  void work();
  void staff();
  void staff_later();

  kiv_process& process_;
  const std::size_t limit_;

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Task> ready_;
  std::map<std::uint64_t, Disk> disks_;  // Those with tasks.
  std::vector<std::thread> threads_;
  std::size_t working_ = 0;  // Threads in a task, without the absent ones.
  std::size_t absent_ = 0;
  bool stopping_ = false;
  // Set while a task lacks a thread that could not be started. The job begins to try that again,
  // also when other threads are there: they may be waiting for what that task does.
  bool is_short_ = false;
  kiv_job shortage_;
};

}  // namespace kiv
