#include "trelvik/tool/console/ending_signals.h"

#include "trelvik/core/process/litter.h"

namespace Tool {

void EndCleanlyOnSignals() {
  for (const int signal : kEndingSignals) {
    if (std::signal(signal, EndBySignal) == SIG_IGN) std::signal(signal, SIG_IGN);
  }
}

void EndBySignal(int signal) {
  Common::RemoveLitter();
  std::signal(signal, SIG_DFL);
  std::raise(signal);
}

}  // namespace Tool
