#include "libkiv_io/internal/worker_pool.h"

#include <signal.h>

#include <algorithm>
#include <system_error>

#include "libkiv_io/bug.h"
#include "libkiv_io/coroutine.h"
#include "libkiv_io/internal/this_thread.h"

namespace kiv {
namespace {

// A write beyond the process's file size limit has to fail, not to kill the process.
void block_file_size_signal() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGXFSZ);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

}  // namespace

void WorkerPool::submit(std::function<void()> task) {
  {
    std::lock_guard lock(mutex_);
    tasks_.push_back(std::move(task));
    staff();
  }
  changed_.notify_one();
}

WorkerPool::WorkerPool(kiv_process& process, std::size_t limit) : process_(process), limit_(limit) {
  kiv_job_init(&process, shortage_, [this] { staff_later(); });
}

void WorkerPool::start() {
  std::lock_guard lock(mutex_);
  threads_.emplace_back(&WorkerPool::work, this);
}

std::size_t WorkerPool::queued() {
  std::lock_guard lock(mutex_);
  return tasks_.size();
}

// Starts threads if tasks could run and none are there for them. Needs the mutex.
void WorkerPool::staff() {
  while (threads_.size() - absent_ < std::min(limit_, working_ + tasks_.size())) {
    try {
      threads_.emplace_back(&WorkerPool::work, this);
    } catch (const std::system_error&) {
      if (!std::exchange(is_short_, true)) kiv_job_wakeup(shortage_);
      return;
    }
  }
}

void WorkerPool::work() {
  block_file_size_signal();
  this_thread = {.process = &process_, .pool = this};
  std::unique_lock lock(mutex_);
  for (;;) {
    changed_.wait(lock, [this] { return tasks_.empty() ? stopping_ : working_ < limit_; });
    if (tasks_.empty()) return;
    const std::function<void()> task = std::move(tasks_.front());
    tasks_.pop_front();
    ++working_;
    lock.unlock();
    task();
    lock.lock();
    --working_;
  }
}

void WorkerPool::stop() {
  std::unique_lock lock(mutex_);
  KIV_ASSERT(tasks_.empty());
  stopping_ = true;
  std::vector<std::thread> threads = std::exchange(threads_, {});
  lock.unlock();
  changed_.notify_all();
  for (std::thread& thread : threads) thread.join();
  lock.lock();
  stopping_ = false;
}

void WorkerPool::staff_later() {
  kiv_co_create(nullptr, [this] {
    constexpr std::uint32_t kPauseMs = 100;
    kiv_co_sleep(kPauseMs);
    std::lock_guard lock(mutex_);
    is_short_ = false;
    staff();
    return 0;
  });
}

WorkerPool::Absence::Absence() {
  WorkerPool* pool = this_thread.pool;
  if (!pool) return;
  std::lock_guard lock(pool->mutex_);
  --pool->working_;
  ++pool->absent_;
  pool->staff();
  pool->changed_.notify_one();
}

WorkerPool::Absence::~Absence() {
  WorkerPool* pool = this_thread.pool;
  if (!pool) return;
  std::lock_guard lock(pool->mutex_);
  --pool->absent_;
  ++pool->working_;
}

}  // namespace kiv
