#include "libkiv_io/process.h"

#include <exception>

#include "libkiv_io/internal/event_loop.h"
#include "libkiv_io/internal/process_state.h"
#include "libkiv_io/internal/spinner.h"
#include "libkiv_io/waits.h"

// Destroying what was inherited would wait for threads that this process does not have.
void kiv::ProcessStateDeleter::operator()(ProcessState* state) const {
  if (!state->is_inherited()) delete state;
}

kiv_process::kiv_process() : state(new kiv::ProcessState(*this)) {}

kiv_process::~kiv_process() {
  state->terminate();
  state->wait();
}

int kiv_process_start(kiv_process& process, std::string name) {
  if (process.state->is_inherited()) process.state.reset(new kiv::ProcessState(process));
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

// Tells a thread that it may go on. Both sides own it, so that the thread can be woken after the
// mutex is free, and need not fall asleep on that a second time.
class Gate {
 public:
  void open() {
    std::unique_lock lock(mutex_);
    is_open_ = true;
    lock.unlock();
    opened_.notify_one();
  }

  void pass() {
    thread_local Spinner spinner;
    if (spinner.await(is_open_)) return;
    std::unique_lock lock(mutex_);
    opened_.wait(lock, [this] { return is_open_.load(); });
  }

 private:
  std::mutex mutex_;
  std::condition_variable opened_;
  std::atomic<bool> is_open_ = false;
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
  kiv_job entry;
  kiv_job_init(&process, entry, [&errand, &finished] {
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
