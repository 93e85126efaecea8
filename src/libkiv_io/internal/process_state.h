#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <string>

#include "libkiv_io/internal/event_loop.h"
#include "libkiv_io/internal/worker_pool.h"
#include "libkiv_io/per_process.h"
#include "libkiv_io/process.h"

namespace kiv {

// The life of a process: idle, running, ended (on the loop, with its last coroutine after
// `terminate`), and idle again once it has been waited for.
class ProcessState {
 public:
  explicit ProcessState(kiv_process& process);

  // As the public functions of these names.
  int start(std::string name);
  void terminate();
  void wait();
  void add_termination_job(std::function<void()> job);

  // Whether it was made in a process of the host from which this one was forked. Another thread may
  // have been starting or ending it then, so not even its mutex can be used.
  bool is_inherited() const { return generation_ != forks; }
  bool is_running() const { return phase_ == Phase::running && !is_inherited(); }
  // Fatal unless the process is running.
  void require_running() const;
  // Reports that it isn't. A plain thread does so after a while: if the program is ending on
  // another one, it ends first, and with its own status.
  [[noreturn]] static void refuse_call();
  WorkerPool& pool(kiv_pool which) { return which == kiv_pool::io ? io_pool_ : cpu_pool_; }

  // Event loop only.
  void add(kiv_coroutine& coroutine);
  void remove(kiv_coroutine& coroutine);
  kiv_process_counts counts();
  bool is_canceled() const { return canceled_; }

 private:
  enum class Phase { idle, running, ended };

  void wind_down();
  void end();

  kiv_process& process_;
  const unsigned generation_ = forks;
  WorkerPool io_pool_;
  WorkerPool cpu_pool_;

  std::mutex mutex_;
  std::condition_variable ended_;
  std::atomic<Phase> phase_ = Phase::idle;  // Changes under the mutex.
  std::optional<LoopUse> loop_use_;
  std::string name_;

  // Event loop only.
  cd_list coroutines_;
  std::deque<std::function<void()>> termination_jobs_;
  bool terminating_ = false;
  bool canceled_ = false;
};

}  // namespace kiv
