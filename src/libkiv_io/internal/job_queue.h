#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>

#include "libkiv_io/internal/spinner.h"
#include "libkiv_io/job.h"

namespace kiv {

// The jobs that wait for the event loop: the one thing that it shares with other threads. It also
// knows whether the loop sleeps, so that a busy loop is not woken with a system call.
class JobQueue {
 public:
  // True if the caller has to wake the loop.
  bool push(kiv_job& job);
  // Takes the job out and, off the loop, waits for its callback if that is running.
  void withdraw(kiv_job& job);
  // Waits until the job is neither queued nor running.
  void await(const kiv_job& job);

  // For the loop: runs the jobs that are queued now.
  void run();
  // For the loop: true if a job has come, or comes within a moment.
  bool linger() { return spinner_.await(has_news_); }
  // For the loop: false if there are jobs; else the next `push` asks to wake it.
  bool begin_sleep();
  void end_sleep() { sleeping_ = false; }

 private:
  std::mutex mutex_;
  std::condition_variable job_finished_;
  cd_list queued_;
  const kiv_job* running_ = nullptr;
  std::atomic<bool> has_news_ = false;  // Spares a turn without jobs the mutex.
  std::atomic<bool> sleeping_ = false;
  Spinner spinner_;
};

}  // namespace kiv
