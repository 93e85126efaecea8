#pragma once

#include <memory>
#include <thread>

#include "platform/unique_fd.h"
#include "trelvik/core/threads/event.h"
#include "trelvik/logging/host/udp_socket.h"
#include "trelvik/logging/vocabulary/init_config.h"

namespace Logging {

// The thread that serves the UDP receiver and the control socket, as far as the start-up record
// asks for them.
class Worker {
 public:
  // Returns once the sockets are served. Null when a pipe or a thread cannot be had.
  static std::unique_ptr<Worker> Start(const InitConfig& config, PortRange ports);

  // Ends the thread, at once even in the middle of a control connection.
  ~Worker();

 private:
  explicit Worker(const int (&pipe)[2]) : wake_up_reader_(pipe[0]), wake_up_writer_(pipe[1]) {}

  void Run(bool listener, bool control_pipe, PortRange ports);

  Platform::UniqueFd wake_up_reader_;
  Platform::UniqueFd wake_up_writer_;
  Event ready_{/*manual_reset=*/true, /*signalled=*/false};
  std::thread thread_;
};

}  // namespace Logging
