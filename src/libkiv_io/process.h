// Runtime processes, and the two doors between threads and coroutines: `run_in` and `on_worker`.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>

#include "platform/export.h"

namespace kiv {
class ProcessState;
}  // namespace kiv

// A family of coroutines, timers and worker threads with one start and one end. Any number may
// exist, one after the other or side by side; they share one event-loop thread, which runs while
// any of them does.
//
//     kiv_process process;
//     kiv_process_start(process, "default");
//     int result = run_in(process, [&] { return orvel_file_sync(file, 0); });
//
// In a child of `fork` the processes of its parent are not running, and nothing is done to them. It
// can start them, or others, for itself.
struct TRELVIK_EXPORT kiv_process {
  kiv_process();
  kiv_process(const kiv_process&) = delete;
  kiv_process& operator=(const kiv_process&) = delete;
  // Terminates the process and waits for it. Not in the process itself, unless that calls `exit`.
  ~kiv_process();

  kiv::ProcessState* state;
};

// Starts a process that is not running: a new one, or one that has been waited for. Plain threads
// only. Returns 0 or a negated runtime error number, such as that for a lack of descriptors or
// threads. Once it runs, work for which no further thread can be had waits.
TRELVIK_EXPORT int kiv_process_start(kiv_process& process, std::string name);

// Asks the process to end: its termination jobs run, and then every cancellable wait of its
// coroutines ends with KIV_CANCELED, now and from now on. From any thread, any number of times;
// nothing happens to a process that is not running.
TRELVIK_EXPORT void kiv_process_terminate(kiv_process& process);

// Waits until the process has been terminated and its last coroutine has returned, and ends its
// threads. Its timers are disarmed. Plain threads only; returns 0, at once if it is not running.
TRELVIK_EXPORT int kiv_process_wait(kiv_process& process);

// Runs `job` in a coroutine when the process is terminated, in the order of adding.
TRELVIK_EXPORT void kiv_add_termination_job(kiv_process& process, std::function<void()> job);

// The process of the running coroutine, timer, job or worker thread; null on any other thread.
TRELVIK_EXPORT kiv_process* kiv_current_process();

// True on the event-loop thread.
TRELVIK_EXPORT bool kiv_in_evloop();

// The two pools of worker threads that each process has, so that a hung disk stops no computation.
enum class kiv_pool {
  io,   // Blocking calls: 16 to 32 threads for each disk.
  cpu,  // Computation: one thread for each core.
};

// What a blocking call may have to wait for: a mounted file system, named by `kiv_disk_of`. One
// that has stopped answering holds up only its own calls.
enum class kiv_disk : std::uint64_t { none };

struct kiv_process_counts {
  std::size_t running = 0;      // The current coroutine and those that are ready.
  std::size_t waiting = 0;      // All others.
  std::size_t idle_stacks = 0;  // Kept for the next coroutines of any process.
  std::size_t io_tasks = 0;     // Queued for a worker of the pool.
  std::size_t cpu_tasks = 0;
};

// What the process is doing now. Event loop only.
TRELVIK_EXPORT kiv_process_counts kiv_process_get_counts(kiv_process& process);

namespace kiv {

TRELVIK_EXPORT void call_in_process(kiv_process& process, const std::function<void()>& call);
TRELVIK_EXPORT void call_on_worker(kiv_pool pool, kiv_disk disk, const std::function<void()>& call);

// Has `carry` call `function` somewhere else, and returns the result here.
template <class Carry, class Function>
auto call_through(Carry carry, Function& function) {
  using Result = std::decay_t<std::invoke_result_t<Function&>>;
  if constexpr (std::is_void_v<Result>) {
    carry([&] { function(); });
  } else {
    std::optional<Result> result;
    carry([&] { result.emplace(function()); });
    return Result(std::move(*result));
  }
}

}  // namespace kiv

// Runs `function` as a coroutine of the running `process` while the caller waits, and hands back
// its result or its exception. For plain threads and workers, where the coroutine starts without
// a context; called from a coroutine, it inherits that one's.
template <class Function>
auto run_in(kiv_process& process, Function&& function) {
  return kiv::call_through([&](const auto& call) { kiv::call_in_process(process, call); },
                           function);
}

// Runs `function` on a worker thread of the current process while the calling coroutine waits (not
// cancellably), and hands back its result or its exception. The function may call `run_in`. Off
// the event loop, where blocking does no harm, it is simply called.
template <class Function>
auto on_worker(kiv_pool pool, Function&& function) {
  return kiv::call_through(
      [&](const auto& call) { kiv::call_on_worker(pool, kiv_disk::none, call); }, function);
}

// `on_worker` on the pool for blocking calls.
template <class Function>
auto kiv_co_filejob(kiv_disk disk, Function&& function) {
  return kiv::call_through([&](const auto& call) { kiv::call_on_worker(kiv_pool::io, disk, call); },
                           function);
}
template <class Function>
auto kiv_co_filejob(Function&& function) {
  return kiv_co_filejob(kiv_disk::none, function);
}

// Runs `work` on a worker without waiting for it, and then `done` with its result on the event
// loop. Event loop only.
TRELVIK_EXPORT void kiv_file_job_submit(kiv_pool pool, std::function<int()> work,
                                        std::function<void(int)> done);
