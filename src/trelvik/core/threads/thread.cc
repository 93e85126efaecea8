#include "trelvik/core/threads/thread.h"

#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <bit>
#include <chrono>
#include <condition_variable>
#include <csignal>
#include <mutex>
#include <thread>
#include <utility>

#include "platform/thread_priority.h"
#include "trelvik/core/debug/assertion.h"

namespace Common {

struct ThreadData {
  ThreadFunction Function;
  std::atomic<ThreadId> Id = 0;
  std::atomic<uint32_t> ExitCode = ThreadAccessor::kNoExitCode;

  std::mutex Lock;                           // guards the rest
  std::shared_ptr<ThreadData> OwnReference;  // the thread's, until it runs and takes it
  std::condition_variable Ended;
  bool Finished = false;
  ThreadAccessor::Priority Priority = ThreadAccessor::Priority::Normal;
};

namespace {

pthread_t HandleOf(ThreadId id) { return std::bit_cast<pthread_t>(id); }

// Asks for a stack as large as the main thread may have.
class ThreadAttributes : NonCopyable {
 public:
  ThreadAttributes() {
    pthread_attr_init(&attributes_);
    rlimit stack{};
    if (getrlimit(RLIMIT_STACK, &stack) != 0 || stack.rlim_cur == RLIM_INFINITY) return;
    const auto page = static_cast<rlim_t>(getpagesize());
    pthread_attr_setstacksize(&attributes_, stack.rlim_cur / page * page);
  }
  ~ThreadAttributes() { pthread_attr_destroy(&attributes_); }

  const pthread_attr_t* Get() const { return &attributes_; }

 private:
  pthread_attr_t attributes_;
};

// A new thread inherits the signal mask of its creator.
class OnlyFaultSignals : NonCopyable {
 public:
  OnlyFaultSignals() {
    sigset_t blocked;
    sigfillset(&blocked);
    for (const int fault : {SIGILL, SIGTRAP, SIGABRT, SIGFPE, SIGBUS, SIGSEGV}) {
      sigdelset(&blocked, fault);
    }
    pthread_sigmask(SIG_SETMASK, &blocked, &previous_);
  }
  ~OnlyFaultSignals() { pthread_sigmask(SIG_SETMASK, &previous_, nullptr); }

 private:
  sigset_t previous_;
};

// Announces the end of the thread, also that by Terminate, which unwinds the stack.
class FinishOnExit : NonCopyable {
 public:
  explicit FinishOnExit(ThreadData& data) : data_(data) {}

  ~FinishOnExit() {
    const std::lock_guard lock(data_.Lock);
    data_.Finished = true;
    data_.Ended.notify_all();
  }

 private:
  ThreadData& data_;
};

// Unwinding from an arbitrary instruction works only in a frame that has nothing to clean up, so
// this function needs one of its own.
[[gnu::noinline]] uint32_t CallCancellably(const ThreadFunction& function) {
  pthread_setcanceltype(PTHREAD_CANCEL_ASYNCHRONOUS, nullptr);
  const uint32_t exit_code = function();
  pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr);
  return exit_code;
}

std::shared_ptr<ThreadData> TakeOwnReference(ThreadData& data) {
  // The lock also holds the thread back until its creator has stored the identity.
  const std::lock_guard lock(data.Lock);
  return std::move(data.OwnReference);
}

void* ExecuteStub(void* argument) {
  const std::shared_ptr<ThreadData> data = TakeOwnReference(*static_cast<ThreadData*>(argument));
  const FinishOnExit finish(*data);
  data->ExitCode = CallCancellably(data->Function);
  return nullptr;
}

bool Start(const std::shared_ptr<ThreadData>& data) {
  const ThreadAttributes attributes;
  const OnlyFaultSignals mask;
  const std::lock_guard lock(data->Lock);
  pthread_t handle{};
  if (pthread_create(&handle, attributes.Get(), ExecuteStub, data.get()) != 0) return false;
  data->OwnReference = data;
  data->Id = std::bit_cast<ThreadId>(handle);
  return true;
}

}  // namespace

Thread::Thread(ThreadFunction function) : data_(std::make_shared<ThreadData>()) {
  data_->Function = std::move(function);
  if (!Start(data_)) SAFE_ASSERT(!"pthread_create failed");
}

Thread::~Thread() {
  SAFE_ASSERT(GetId() == 0 && "Wait() not called for destroying thread.");
  Detach();
}

void Thread::Wait() {
  const ThreadId id = GetId();
  SAFE_ASSERT(id != GetCurrentThreadId());
  if (id != 0 && pthread_join(HandleOf(id), nullptr) == 0) data_->Id = 0;
}

bool Thread::Wait(uint32_t milliseconds) {
  std::unique_lock lock(data_->Lock);
  const bool finished = data_->Ended.wait_for(lock, std::chrono::milliseconds(milliseconds),
                                              [this] { return data_->Finished; });
  lock.unlock();
  if (finished) Wait();
  return finished;
}

void Thread::Terminate() {
  const ThreadId id = GetId();
  if (id == GetCurrentThreadId()) pthread_exit(nullptr);
  {
    const std::lock_guard lock(data_->Lock);
    if (id == 0 || data_->Finished) return;
    pthread_cancel(HandleOf(id));
  }
  Wait();
}

void Thread::Detach() {
  if (const ThreadId id = data_->Id.exchange(0); id != 0) pthread_detach(HandleOf(id));
}

ThreadId Thread::GetId() const { return data_->Id; }

void Thread::SetPriority(Priority priority) {
  const ThreadId id = GetId();
  SAFE_ASSERT(id != 0);
  if (id == 0 || priority < Priority::Lowest || priority > Priority::Highest) return;
  const std::lock_guard lock(data_->Lock);
  if (data_->Finished) return;
  data_->Priority = priority;
  Platform::SetThreadInBackground(HandleOf(id), priority < Priority::Normal);
}

ThreadAccessor::Priority Thread::GetPriority() const {
  SAFE_ASSERT(GetId() != 0);
  const std::lock_guard lock(data_->Lock);
  return data_->Finished ? Priority::Normal : data_->Priority;
}

uint32_t Thread::GetExitCode() const { return data_->ExitCode; }

void Sleep(uint32_t milliseconds) {
  std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

}  // namespace Common
