#pragma once

#include "trelvik/logging/backends/backend.h"

namespace Logging {

// Writes lines to standard output or standard error. Colours, the level's and the message's own,
// appear only on a terminal; other sequences that begin like them appear nowhere.
class ConsoleBackend final : public BaseBackend<ConsoleConfig, BF_SERIALIZE | BF_ESCAPES> {
 private:
  void HandleEvent(LogEvent& event) override;
};

}  // namespace Logging
