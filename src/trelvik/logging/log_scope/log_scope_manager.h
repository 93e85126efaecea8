#pragma once

#include <mutex>
#include <thread>
#include <vector>

#include "trelvik/core/threads/event.h"

namespace Logging {

class LogScopeBackend;

// The one thread that writes the files of all log scopes. It runs while there are any, and gives
// each a turn every 100 ms and whenever it is woken.
class LogScopeManager {
 public:
  // False when there is no thread to be had.
  static bool Add(LogScopeBackend& backend);
  // Waits for a round that is under way; the back end gets no further turn.
  static void Remove(LogScopeBackend& backend);
  // Never waits.
  static void WakeUp();

 private:
  static LogScopeManager& Instance();

  void ManagementThread();

  std::mutex thread_lock_;  // Held while the thread is started or ended; comes before the other.
  std::thread thread_;
  std::mutex list_lock_;  // The thread holds it for a whole round.
  std::vector<LogScopeBackend*> backends_;
  Event wake_{/*manual_reset=*/false, /*signalled=*/false};
};

}  // namespace Logging
