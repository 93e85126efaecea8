#include "libkiv_io/internal/process_state.h"

#include <algorithm>
#include <chrono>
#include <system_error>
#include <thread>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"

namespace kiv {
namespace {

constexpr unsigned kMinIoThreads = 16;
constexpr unsigned kMaxIoThreads = 32;

unsigned core_count() { return std::max(1u, std::thread::hardware_concurrency()); }

}  // namespace

ProcessState::ProcessState(kiv_process& process)
    : process_(process),
      io_pool_(process, std::clamp(2 * core_count(), kMinIoThreads, kMaxIoThreads)),
      cpu_pool_(process, core_count()) {}

int ProcessState::start(std::string name) {
  const LockingScope scope;
  std::lock_guard lock(mutex_);
  if (phase_ != Phase::idle) return -KIV_ERR_EXISTS;
  try {
    loop_use_.emplace();
    io_pool_.start();
    cpu_pool_.start();
  } catch (const std::system_error& error) {
    io_pool_.stop();
    loop_use_.reset();
    return -kiv_errno_to_err(error.code().value());
  }
  name_ = std::move(name);
  phase_ = Phase::running;
  kiv_log(KIV_LOG_DETAIL, "process '%s' started", name_.c_str());
  return 0;
}

void ProcessState::terminate() {
  if (!is_running()) return;
  on_loop([this] {
    if (phase_ != Phase::running || std::exchange(terminating_, true)) return;
    CallbackScope scope(&process_);
    kiv_co_create(nullptr, [this] {
      wind_down();
      return 0;
    });
  });
}

void ProcessState::wind_down() {
  for (; !termination_jobs_.empty(); termination_jobs_.pop_front()) termination_jobs_.front()();
  canceled_ = true;
  for (kiv_coroutine& coroutine : cd_list_items(&coroutines_, &kiv_coroutine::process_link)) {
    if (coroutine.wait && coroutine.wait->cancelable) wake(coroutine, KIV_CANCELED);
  }
}

void ProcessState::end() {
  loop().timers.disarm_all_of(process_);
  terminating_ = canceled_ = false;
  kiv_log(KIV_LOG_DETAIL, "process '%s' ended", name_.c_str());
  std::lock_guard lock(mutex_);
  phase_ = Phase::ended;
  ended_.notify_all();
}

void ProcessState::wait() {
  if (is_inherited()) return;
  if (phase_ != Phase::idle) KIV_ASSERT(!this_thread.is_loop && this_thread.process != &process_);
  std::unique_lock lock(mutex_);
  ended_.wait(lock, [this] { return phase_ != Phase::running; });
  const LockingScope scope;
  io_pool_.stop();
  cpu_pool_.stop();
  loop_use_.reset();
  phase_ = Phase::idle;
}

void ProcessState::add_termination_job(std::function<void()> job) {
  on_loop([&] { termination_jobs_.push_back(std::move(job)); });
}

void ProcessState::require_running() const {
  if (!is_running()) refuse_call();
}

void ProcessState::refuse_call() {
  constexpr std::chrono::seconds kLongestEnd(5);
  if (!this_thread.is_loop) std::this_thread::sleep_for(kLongestEnd);
  kiv_fatal("the runtime process is not running");
}

void ProcessState::add(kiv_coroutine& coroutine) {
  require_running();
  cd_list_add_tail(&coroutine.process_link, &coroutines_);
}

kiv_process_counts ProcessState::counts() {
  KIV_ASSERT(this_thread.is_loop);
  kiv_process_counts counts = {.idle_stacks = loop().scheduler.idle_stacks(),
                               .io_tasks = io_pool_.queued(),
                               .cpu_tasks = cpu_pool_.queued()};
  for (const kiv_coroutine& coroutine : cd_list_items(&coroutines_, &kiv_coroutine::process_link))
    ++(coroutine.wait ? counts.waiting : counts.running);
  return counts;
}

void ProcessState::remove(kiv_coroutine& coroutine) {
  cd_list_del_init(&coroutine.process_link);
  if (canceled_ && cd_list_empty(&coroutines_)) end();
}

}  // namespace kiv
