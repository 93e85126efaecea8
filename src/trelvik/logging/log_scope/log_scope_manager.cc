#include "trelvik/logging/log_scope/log_scope_manager.h"

#include <chrono>

#include "trelvik/core/threads/per_process.h"
#include "trelvik/logging/host/threads.h"
#include "trelvik/logging/log_scope/log_scope_backend.h"

namespace Logging {
namespace {

constexpr std::chrono::milliseconds kRoundPeriod{100};

}  // namespace

LogScopeManager& LogScopeManager::Instance() {
  static constinit Common::PerProcess<LogScopeManager> instance;
  return instance.Get();
}

bool LogScopeManager::Add(LogScopeBackend& backend) {
  LogScopeManager& self = Instance();
  const std::lock_guard thread_lock(self.thread_lock_);
  const std::lock_guard list_lock(self.list_lock_);
  if (!self.thread_.joinable()) {
    self.thread_ = CreateChannelThread([&self] { self.ManagementThread(); });
    if (!self.thread_.joinable()) return false;
  }
  self.backends_.push_back(&backend);
  return true;
}

void LogScopeManager::Remove(LogScopeBackend& backend) {
  LogScopeManager& self = Instance();
  const std::lock_guard thread_lock(self.thread_lock_);
  {
    const std::lock_guard list_lock(self.list_lock_);
    if (std::erase(self.backends_, &backend) == 0 || !self.backends_.empty()) return;
  }
  WakeUp();
  self.thread_.join();
}

void LogScopeManager::WakeUp() { Instance().wake_.Set(); }

void LogScopeManager::ManagementThread() {
  using Clock = std::chrono::steady_clock;
  // Counted from the last timed round, or a channel that keeps waking the thread would starve the
  // others.
  Clock::time_point due = Clock::now() + kRoundPeriod;
  while (true) {
    const auto pause = std::chrono::ceil<std::chrono::milliseconds>(due - Clock::now());
    wake_.Wait(pause.count() > 0 ? pause.count() : 0);
    const bool timed = Clock::now() >= due;

    const std::lock_guard lock(list_lock_);
    if (backends_.empty()) return;
    for (LogScopeBackend* backend : backends_) backend->WorkerFunc(timed);
    if (timed) due = Clock::now() + kRoundPeriod;
  }
}

}  // namespace Logging
