// The one place that knows every kind of back end.
#pragma once

#include <memory>
#include <string>

#include "trelvik/logging/backends/backend.h"
#include "trelvik/logging/gates/gate_backend.h"
#include "trelvik/logging/host/udp_socket.h"

namespace Logging {

// What start-up decides for all back ends.
struct BackendSettings {
  std::string LogFolder;  // Empty: the executable's folder.
  PortRange Ports;
};

// A back end that still needs its SetConfig; null for a type that has none.
std::shared_ptr<Backend> CreateBackend(ChannelType type, const BackendSettings& settings,
                                       GateHost& gate_host);

// Ends what back ends run in the background, once the last channel is gone. It may be called
// again, also while the process exits and some static objects are destroyed already.
void ShutdownBackends();

}  // namespace Logging
