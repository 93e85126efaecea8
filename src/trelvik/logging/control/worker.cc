#include "trelvik/logging/control/worker.h"

#include <optional>

#include "platform/descriptors.h"
#include "trelvik/logging/control/control_socket.h"
#include "trelvik/logging/control/receiver.h"
#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/host/contain.h"
#include "trelvik/logging/host/threads.h"

namespace Logging {
namespace {

const char* YesOrNo(bool value) { return value ? "yes" : "no"; }

}  // namespace

std::unique_ptr<Worker> Worker::Start(const InitConfig& config, PortRange ports) {
  int pipe[2];
  if (!Platform::MakePrivatePipe(pipe)) return nullptr;
  std::unique_ptr<Worker> worker(new Worker(pipe));
  worker->thread_ = CreateThread(
      [self = worker.get(), listener = config.Listener, control_pipe = config.ControlPipe, ports] {
        Contain([&] { self->Run(listener, control_pipe, ports); });
        self->ready_.Set();
      });
  if (!worker->thread_.joinable()) return nullptr;
  worker->ready_.Wait();
  return worker;
}

Worker::~Worker() {
  if (!thread_.joinable()) return;
  // A byte, because closing says nothing while a forked child holds this end of the pipe too.
  [[maybe_unused]] const ssize_t written = write(wake_up_writer_.Get(), "\1", 1);
  thread_.join();
}

void Worker::Run(bool listener, bool control_pipe, PortRange ports) {
  LogTrace("Worker thread started. NetListener=%s ControlPipe=%s", YesOrNo(listener),
           YesOrNo(control_pipe));
  std::optional<Receiver> receiver;
  std::optional<UnixPipe> control;
  WaitableObjects waited;
  waited.Add(wake_up_reader_.Get());
  if (listener) waited.Add(receiver.emplace(ports).GetHandle());
  if (control_pipe) waited.Add(control.emplace(ControlSocketName()).GetHandle());
  ready_.Set();

  while (waited.Wait() && !waited.EventFor(wake_up_reader_.Get())) {
    if (receiver && waited.EventFor(receiver->GetHandle())) {
      Contain([&] { receiver->ConsumeInput(); });
    }
    if (control && waited.EventFor(control->GetHandle())) {
      Contain([&] { HandleControl(*control, wake_up_reader_.Get()); });
    }
  }
}

}  // namespace Logging
