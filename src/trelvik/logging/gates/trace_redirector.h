#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "trelvik/logging/events/log_event.h"
#include "trelvik/logging/host/udp_socket.h"

namespace Logging {

class GateBackend;
class GateHost;

// A gate outside the channel map that leads to this process's own receiver. Through it a thread
// that must not deliver an event has the worker thread do so later. Any thread may use it.
class TraceRedirector {
 public:
  // When no port is free for the gate, asynchronous events stay without a way.
  void Create(GateHost& host, PortRange ports, uint16_t receiver_port);
  void Release();

  // Between Create and Release, the receiver's address.
  std::optional<UdpAddress> GetReceiver() const;

  // Does nothing without a gate.
  void Send(LogEvent& event) const;

 private:
  mutable std::mutex mutex_;
  std::shared_ptr<GateBackend> gate_;
  std::optional<UdpAddress> receiver_;
};

}  // namespace Logging
