#include "libkiv_io/internal/job_queue.h"

#include "libkiv_io/internal/this_thread.h"

namespace kiv {

bool JobQueue::push(kiv_job& job) {
  std::lock_guard lock(mutex_);
  if (!cd_list_empty(&job.link)) return false;
  cd_list_add_tail(&job.link, &queued_);
  has_news_ = true;
  return sleeping_.exchange(false);
}

void JobQueue::withdraw(kiv_job& job) {
  const LockingScope scope;
  std::unique_lock lock(mutex_);
  cd_list_del_init(&job.link);
  // The running callback may queue the job again.
  while (running_ == &job && !this_thread.is_loop) {
    job_finished_.wait(lock);
    cd_list_del_init(&job.link);
  }
}

void JobQueue::await(const kiv_job& job) {
  std::unique_lock lock(mutex_);
  job_finished_.wait(lock, [&] { return cd_list_empty(&job.link) && running_ != &job; });
}

void JobQueue::run() {
  if (!has_news_) return;
  std::unique_lock lock(mutex_);
  has_news_ = false;
  cd_list batch;
  cd_list_splice(&queued_, &batch);
  while (kiv_job* job = cd_list_first(&batch, &kiv_job::link)) {
    cd_list_del_init(&job->link);
    running_ = job;
    lock.unlock();
    {
      CallbackScope scope(job->process);
      job->callback();  // May destroy the job.
    }
    lock.lock();
    running_ = nullptr;
    job_finished_.notify_all();
  }
}

bool JobQueue::begin_sleep() {
  std::lock_guard lock(mutex_);
  const bool idle = cd_list_empty(&queued_);
  sleeping_ = idle;
  return idle;
}

}  // namespace kiv
