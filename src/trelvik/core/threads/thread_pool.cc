#include "trelvik/core/threads/thread_pool.h"

#include <atomic>
#include <mutex>
#include <utility>
#include <vector>

#include "trelvik/core/debug/assertion.h"
#include "trelvik/core/error.h"
#include "trelvik/core/threads/event.h"
#include "trelvik/core/threads/thread.h"

namespace Common {
namespace {

using Priority = ThreadAccessor::Priority;

constexpr size_t kMostIdleWorkers = 16;

class Lease;

// What the accessor learns of its task.
struct Outcome {
  ::Event Finished{/*manual_reset=*/true, /*signalled=*/false};
  std::atomic<uint32_t> ExitCode = ThreadAccessor::kNoExitCode;
};

struct Task {
  ThreadFunction Function;
  std::shared_ptr<Lease> WorkerLease;
  std::shared_ptr<Outcome> Result;

  void Run() {
    Result->ExitCode = Function();
    // Let go first, so that whoever has waited and closed the accessor finds the worker idle.
    Function = nullptr;
    WorkerLease.reset();
    Result->Finished.Set();
  }
};

class WorkingThread {
 public:
  WorkingThread() : thread_([mailbox = mailbox_] { return Serve(*mailbox); }) {}

  ~WorkingThread() {
    mailbox_->Delivered.Set();
    // The last task of a pool that has been destroyed takes its own worker with it.
    if (GetId() == GetCurrentThreadId()) thread_.Detach();
    thread_.Wait();
  }

  // 0 when the system gave no thread.
  ThreadId GetId() const { return thread_.GetId(); }

  void Start(Task task, Priority priority) {
    if (thread_.GetPriority() != priority) thread_.SetPriority(priority);
    mailbox_->Next = std::move(task);
    mailbox_->Delivered.Set();
  }

 private:
  // All that the thread touches, since it may outlive this object. A delivery without a task ends
  // it.
  struct Mailbox {
    ::Event Delivered{/*manual_reset=*/false, /*signalled=*/false};
    Task Next;
  };

  static uint32_t Serve(Mailbox& mailbox) {
    while (true) {
      mailbox.Delivered.Wait();
      Task task = std::exchange(mailbox.Next, {});
      if (task.Result == nullptr) return 0;
      task.Run();
    }
  }

  std::shared_ptr<Mailbox> mailbox_ = std::make_shared<Mailbox>();
  Thread thread_;
};

}  // namespace

// The idle workers. They are started and ended outside the lock.
class PoolImpl {
 public:
  PoolImpl() { idle_.reserve(kMostIdleWorkers); }

  // Null when none is idle and the system gives no thread.
  std::unique_ptr<WorkingThread> Acquire() {
    std::unique_ptr<WorkingThread> worker = TakeIdle();
    if (worker == nullptr) worker = std::make_unique<WorkingThread>();
    if (worker->GetId() == 0) return nullptr;
    ++active_thread_count_;
    return worker;
  }

  void Release(std::unique_ptr<WorkingThread> worker) {
    // The newcomer stays and another one goes: this may be the newcomer's own thread.
    std::unique_ptr<WorkingThread> displaced;
    const std::lock_guard lock(mutex_);
    --active_thread_count_;
    if (idle_.size() == kMostIdleWorkers) {
      displaced = std::exchange(idle_.back(), std::move(worker));
    } else {
      idle_.push_back(std::move(worker));
    }
  }

  void Clear() {
    SAFE_ASSERT(active_thread_count_ == 0 ||
                !"All active threads must be finished before calling Clear()");
    while (TakeIdle() != nullptr) {
    }
  }

 private:
  std::unique_ptr<WorkingThread> TakeIdle() {
    const std::lock_guard lock(mutex_);
    if (idle_.empty()) return nullptr;
    std::unique_ptr<WorkingThread> worker = std::move(idle_.back());
    idle_.pop_back();
    return worker;
  }

  std::mutex mutex_;
  std::vector<std::unique_ptr<WorkingThread>> idle_;
  std::atomic<uint32_t> active_thread_count_ = 0;
};

namespace {

// A worker that is out of its pool. The task and its accessor share the lease, and the last of them
// gives the worker back.
class Lease : NonCopyable {
 public:
  explicit Lease(std::shared_ptr<PoolImpl> pool)
      : pool_(std::move(pool)), worker_(pool_->Acquire()) {}

  ~Lease() {
    if (worker_ != nullptr) pool_->Release(std::move(worker_));
  }

  // Null when the pool had none to give.
  WorkingThread* Worker() const { return worker_.get(); }

 private:
  std::shared_ptr<PoolImpl> pool_;
  std::unique_ptr<WorkingThread> worker_;
};

class ThreadAccessorImpl final : public ThreadAccessor {
 public:
  ThreadAccessorImpl(std::shared_ptr<Lease> lease, ThreadFunction function, Priority priority)
      : lease_(std::move(lease)), priority_(priority) {
    lease_->Worker()->Start({std::move(function), lease_, outcome_}, priority);
  }

  void Wait() override { outcome_->Finished.Wait(); }
  bool Wait(uint32_t milliseconds) override { return outcome_->Finished.Wait(milliseconds); }
  void Terminate() override { SAFE_ASSERT(!"not supported for a pool thread"); }

  ThreadId GetId() const override { return lease_->Worker()->GetId(); }
  void SetPriority(Priority) override { SAFE_ASSERT(!"not supported for a pool thread"); }
  Priority GetPriority() const override { return priority_; }
  uint32_t GetExitCode() const override { return outcome_->ExitCode; }

 private:
  const std::shared_ptr<Lease> lease_;
  const std::shared_ptr<Outcome> outcome_ = std::make_shared<Outcome>();
  const Priority priority_;
};

}  // namespace

ThreadPoolImpl::ThreadPoolImpl() : pool_(std::make_shared<PoolImpl>()) {}

ThreadPoolImpl::~ThreadPoolImpl() { pool_->Clear(); }

std::unique_ptr<ThreadAccessor> ThreadPoolImpl::GetThreadHandle(ThreadFunction function,
                                                                Priority priority) {
  auto lease = std::make_shared<Lease>(pool_);
  if (lease->Worker() == nullptr) return nullptr;
  return std::make_unique<ThreadAccessorImpl>(std::move(lease), std::move(function), priority);
}

ThreadPoolImpl& DefaultThreadPool() {
  static auto& pool = *new ThreadPoolImpl;
  return pool;
}

std::unique_ptr<ThreadAccessor> ThreadPool::CreateThread(ThreadFunction function,
                                                         Priority priority) {
  auto accessor = DefaultThreadPool().GetThreadHandle(std::move(function), priority);
  if (accessor == nullptr) throw Error(LINE_TAG, kCannotCreateThread);
  return accessor;
}

}  // namespace Common
