#include "trelvik/logging/backends/backend_factory.h"

#include "trelvik/logging/backends/console_backend.h"
#include "trelvik/logging/backends/file_backend.h"
#include "trelvik/logging/backends/simple_backends.h"
#include "trelvik/logging/control/gate_backend.h"
#include "trelvik/logging/host/paths.h"

namespace Logging {

std::shared_ptr<Backend> CreateBackend(ChannelType type, const BackendSettings& settings) {
  const std::string home_dir = settings.LogFolder.empty() ? GetExeDirectory() : settings.LogFolder;
  switch (type) {
    case ChannelType::kNull:
      return std::make_shared<NullBackend>();
    case ChannelType::kDebugger:
      return std::make_shared<DebuggerBackend>();
    case ChannelType::kConsole:
      return std::make_shared<ConsoleBackend>();
    case ChannelType::kFile:
      return std::make_shared<FileBackend>(home_dir);
    case ChannelType::kCustom:
      return std::make_shared<CustomBackend>();
    case ChannelType::kGate:
      return std::make_shared<GateBackend>(settings.Ports);
    case ChannelType::kLogScope:
    case ChannelType::kFileFolder:
    case ChannelType::kSharedFile:
      break;
  }
  return nullptr;
}

void ShutdownBackends() {}

}  // namespace Logging
