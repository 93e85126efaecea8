#include "libkiv_io/internal/worker_pool.h"

#include <signal.h>

#include <system_error>
#include <utility>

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

void WorkerPool::submit(std::function<void()> task, std::uint64_t disk) {
  {
    std::lock_guard lock(mutex_);
    Disk& its_disk = disks_[disk];
    if (its_disk.tasks >= limit_) {
      its_disk.held_back.push_back({std::move(task), disk});
      return;
    }
    ++its_disk.tasks;
    ready_.push_back({std::move(task), disk});
    staff();
  }
  changed_.notify_one();
}

// One task less for the disk: the next that was held back is ready. Needs the mutex.
void WorkerPool::release(std::uint64_t disk) {
  const auto found = disks_.find(disk);
  Disk& its_disk = found->second;
  --its_disk.tasks;
  if (!its_disk.held_back.empty() && its_disk.tasks < limit_) {
    ++its_disk.tasks;
    ready_.push_back(std::move(its_disk.held_back.front()));
    its_disk.held_back.pop_front();
  } else if (its_disk.tasks == 0) {
    disks_.erase(found);
  }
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
  std::size_t count = ready_.size();
  for (const auto& [id, disk] : disks_) count += disk.held_back.size();
  return count;
}

// Starts threads if tasks could run and none are there for them. Needs the mutex.
void WorkerPool::staff() {
  while (threads_.size() - absent_ < working_ + ready_.size()) {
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
    changed_.wait(lock, [this] { return stopping_ || !ready_.empty(); });
    if (ready_.empty()) return;
    {
      const Task task = std::move(ready_.front());
      ready_.pop_front();
      this_thread.disk = task.disk;
      ++working_;
      lock.unlock();
      task.run();
    }
    lock.lock();
    --working_;
    release(this_thread.disk);
  }
}

void WorkerPool::stop() {
  std::unique_lock lock(mutex_);
  KIV_ASSERT(ready_.empty());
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
  pool->release(this_thread.disk);
  pool->staff();
  pool->changed_.notify_one();
}

WorkerPool::Absence::~Absence() {
  WorkerPool* pool = this_thread.pool;
  if (!pool) return;
  std::lock_guard lock(pool->mutex_);
  --pool->absent_;
  ++pool->working_;
  ++pool->disks_[this_thread.disk].tasks;
}

}  // namespace kiv
