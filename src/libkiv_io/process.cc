#include "libkiv_io/process.h"

#include <semaphore.h>

#include <exception>

#include "libkiv_io/internal/event_loop.h"
#include "libkiv_io/internal/process_state.h"
#include "libkiv_io/internal/spinner.h"
#include "libkiv_io/waits.h"

kiv_process::kiv_process() : state(new kiv::ProcessState(*this)) {}

kiv_process::~kiv_process() {
  // `exit` was called by a coroutine or a worker, or by a signal's handler on a thread of the
  // runtime or in the midst of a call. So that can't be waited for, and goes on until the program
  // has ended.
  const kiv::ThreadState& here = kiv::this_thread;
  const bool is_exit_within = here.is_loop || here.process == this || here.is_locking;
  // Destroying what was inherited would wait for threads that this process does not have.
  if (is_exit_within || state->is_inherited()) return;
  state->terminate();
  state->wait();
  // The last one stays: while the program ends, other threads may still call it.
  static constinit std::atomic<kiv::ProcessState*> last = nullptr;
  delete last.exchange(state);
}

int kiv_process_start(kiv_process& process, std::string name) {
  if (process.state->is_inherited()) process.state = new kiv::ProcessState(process);
  return process.state->start(std::move(name));
}

void kiv_process_terminate(kiv_process& process) { process.state->terminate(); }

int kiv_process_wait(kiv_process& process) {
  process.state->wait();
  return 0;
}

void kiv_add_termination_job(kiv_process& process, std::function<void()> job) {
  process.state->add_termination_job(std::move(job));
}

kiv_process_counts kiv_process_get_counts(kiv_process& process) { return process.state->counts(); }

kiv_process* kiv_current_process() { return kiv::this_thread.process; }

bool kiv_in_evloop() { return kiv::this_thread.is_loop; }

void kiv_file_job_submit(kiv_pool pool, std::function<int()> work, std::function<void(int)> done) {
  kiv_co_create(nullptr, [pool, work = std::move(work), done = std::move(done)] {
    done(on_worker(pool, work));
    return 0;
  });
}

namespace kiv {
namespace {

// A call that is made on one stack for somebody who waits on another.
class Errand {
 public:
  explicit Errand(const std::function<void()>& call) : call_(call) {}

  void run() {
    try {
      call_();
    } catch (...) {
      failure_ = std::current_exception();
    }
  }

  void rethrow_failure() const {
    if (failure_) std::rethrow_exception(failure_);
  }

 private:
  const std::function<void()>& call_;
  std::exception_ptr failure_;
};

// Tells a thread that it may go on. Both sides own it, since the thread may be gone before it is
// woken. It has no mutex: a signal's handler that calls `exit` on the waiting thread would keep
// that for ever. Nor does the thread wait on the flag itself: `std::atomic` yields the core first,
// which costs more than sleeping on a busy machine.
class Gate {
 public:
  Gate() { sem_init(&opened_, 0, 0); }
  Gate(const Gate&) = delete;
  ~Gate() { sem_destroy(&opened_); }

  void open() {
    is_open_ = true;
    sem_post(&opened_);
  }

  void pass() {
    thread_local Spinner spinner;
    if (spinner.await(is_open_)) return;
    while (sem_wait(&opened_) != 0) {  // A signal has come.
    }
  }

 private:
  std::atomic<bool> is_open_ = false;
  sem_t opened_;
};

void run_for_coroutine(kiv_process& process, Errand& errand) {
  kiv_context* context = running().context.get();
  kiv_co_ref coroutine;
  {
    CallbackScope scope(&process);
    coroutine = kiv_co_create(context, [&errand] {
      errand.run();
      return 0;
    });
  }
  kiv_co_join(coroutine);
}

void run_for_thread(kiv_process& process, Errand& errand) {
  const auto finished = std::make_shared<Gate>();
  bool has_ended = false;
  kiv_job entry;
  kiv_job_init(&process, entry, [&errand, &finished, &has_ended, state = process.state] {
    if (has_ended = !state->is_running(); has_ended) return finished->open();
    kiv_co_create(nullptr, [&errand, finished] {
      errand.run();
      finished->open();
      loop().expect_job();
      return 0;
    });
  });
  const WorkerPool::Absence absence;
  kiv_job_wakeup(entry);
  finished->pass();
  if (has_ended) ProcessState::refuse_call();
}

}  // namespace

void call_in_process(kiv_process& process, const std::function<void()>& call) {
  process.state->require_running();
  Errand errand(call);
  if (this_thread.is_loop) {
    run_for_coroutine(process, errand);
  } else {
    run_for_thread(process, errand);
  }
  errand.rethrow_failure();
}

void call_on_worker(kiv_pool pool, kiv_disk disk, const std::function<void()>& call) {
  if (!this_thread.is_loop) return call();
  kiv_process& process = *running().process;
  const std::function<void()> computation = [&call] {
    const Spinner::CoreInUse in_use;
    call();
  };
  Errand errand(pool == kiv_pool::cpu ? computation : call);
  kiv_co_event finished;
  kiv_job homecoming;
  kiv_job_init(&process, homecoming, [&finished] { kiv_co_event_signal(finished); });
  const auto task = [&errand, &homecoming] {
    errand.run();
    kiv_job_wakeup(homecoming);
  };
  process.state->pool(pool).submit(task, static_cast<std::uint64_t>(disk));
  kiv_co_event_wait(finished);
  errand.rethrow_failure();
}

}  // namespace kiv
