// The coroutine's record, the queue of those that are ready, and the one wait that all others are
// made of. Event loop only.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "libkiv_io/coroutine.h"
#include "libkiv_io/list.h"
#include "libkiv_io/per_process.h"

struct kiv_process;

namespace kiv {

class Fiber;

// What, beside the thing waited for, may end a wait.
struct Wait {
  std::uint32_t ms = KIV_NO_TIMEOUT;
  bool cancelable = false;
  bool wakeable = false;  // By `kiv_co_wakeup`.
};

}  // namespace kiv

struct kiv_coroutine {
  std::atomic<std::uint32_t> references{1};
  const unsigned generation = kiv::forks;
  kiv_process* process = nullptr;
  kiv_context_ref context;
  std::function<int()> body;
  std::string name;
  kiv::Fiber* fiber = nullptr;  // From its first turn to its end.

  bool done = false;
  int result = 0;
  cd_list joiners;

  const kiv::Wait* wait = nullptr;  // While it waits.
  kiv_sys_result wait_result;
  bool wants_to_write = false;  // While it waits for a read/write lock.

  cd_list turn_link;     // In the ready queue, or among the waiters of what it waits for.
  cd_list context_link;  // Among the cancellable waiters of its context.
  cd_list queue_link;    // In a `kiv_co_waitqueue`.
  cd_list process_link;  // Among the coroutines of its process.
};

namespace kiv {

class Scheduler {
 public:
  Scheduler();
  ~Scheduler();

  void make_ready(kiv_coroutine& coroutine) { cd_list_move_tail(&coroutine.turn_link, &ready_); }
  bool has_ready() const { return !cd_list_empty(&ready_); }
  // Gives one turn to each coroutine that is ready now.
  void run_ready();
  std::size_t idle_stacks() const { return idle_fibers_.size(); }
  // Gives the stacks back to the system, when no coroutine is left.
  void free_stacks();

 private:
  void run(kiv_coroutine& coroutine);
  Fiber* take_fiber();

  cd_list ready_;
  std::vector<std::unique_ptr<Fiber>> fibers_;
  std::vector<Fiber*> idle_fibers_;
};

// The running coroutine. Fatal if there is none.
kiv_coroutine& running();

// Suspends the running coroutine, at the end of `waiters` unless that is null, until `wake`.
kiv_sys_result suspend(cd_list* waiters, const Wait& wait);
// The same where only `wake` can end the wait.
inline void suspend(cd_list* waiters) { static_cast<void>(suspend(waiters, {})); }

// Ends the coroutine's wait with `result` and takes it off the waiters, so the first cause is the
// one it sees. Does nothing if it is not waiting.
void wake(kiv_coroutine& coroutine, kiv_sys_result result = KIV_OK);
// False if there is no waiter.
bool wake_first(cd_list& waiters);
void wake_all(cd_list& waiters);

// A socket with a fast peer never blocks, nor does a file in the host's cache. Their user gives way
// all the same once the turn has lasted a millisecond, or no other coroutine would run and no
// deadline pass.
inline void give_way_if_due() {
  constexpr std::uint64_t kTimeSliceUs = 1000;
  if (get_abs_time_us() - get_abs_time_fast_us() > kTimeSliceUs) kiv_co_schedule();
}

}  // namespace kiv
