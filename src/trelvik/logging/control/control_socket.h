// The socket on which other processes send control commands (docs/logging-control.md).
#pragma once

#include <string>

#include "trelvik/logging/host/unix_pipe.h"

namespace Logging {

// "logging-control-" and the process id.
std::string ControlSocketName();

// Serves the one command of the pending connection. The client has three seconds for all of it,
// and no more time once `interrupt` is readable.
void HandleControl(UnixPipe& listener, int interrupt);

}  // namespace Logging
