#include "trelvik/logging/gates/trace_redirector.h"

#include <utility>

#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/gates/gate_backend.h"

namespace Logging {

void TraceRedirector::Create(GateHost& host, PortRange ports, uint16_t receiver_port) {
  auto gate = std::make_shared<GateBackend>(host, ports);
  const GateConfig config(receiver_port, nullptr, nullptr, /*filter=*/false);
  if (gate->SetConfig("trace-redirector", config) != LOGGING_RC_NOERROR) {
    LogTrace("Unable to start trace redirector");
    gate.reset();
  }
  const std::lock_guard lock(mutex_);
  gate_ = std::move(gate);
  receiver_ = UdpAddress::Loopback(receiver_port);
}

void TraceRedirector::Release() {
  const std::lock_guard lock(mutex_);
  gate_.reset();
  receiver_.reset();
}

std::optional<UdpAddress> TraceRedirector::GetReceiver() const {
  const std::lock_guard lock(mutex_);
  return receiver_;
}

void TraceRedirector::Send(LogEvent& event) const {
  std::unique_lock lock(mutex_);
  const std::shared_ptr<GateBackend> gate = gate_;
  lock.unlock();
  if (!gate) return;
  event.MarkAsync();
  gate->Deliver(event);
}

}  // namespace Logging
