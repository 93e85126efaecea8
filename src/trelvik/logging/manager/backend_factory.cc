#include "trelvik/logging/manager/backend_factory.h"

#include "trelvik/logging/backends/console_backend.h"
#include "trelvik/logging/backends/file_backend.h"
#include "trelvik/logging/backends/file_folder_backend.h"
#include "trelvik/logging/backends/shared_file_backend.h"
#include "trelvik/logging/backends/simple_backends.h"
#include "trelvik/logging/gates/gate_backend.h"
#include "trelvik/logging/host/paths.h"
#include "trelvik/logging/log_scope/gz_compressor.h"
#include "trelvik/logging/log_scope/log_scope_backend.h"

namespace Logging {

std::shared_ptr<Backend> CreateBackend(ChannelType type, const BackendSettings& settings,
                                       GateHost& gate_host) {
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
      return std::make_shared<GateBackend>(gate_host, settings.Ports);
    case ChannelType::kLogScope:
      return std::make_shared<LogScopeBackend>(home_dir);
    case ChannelType::kFileFolder:
      return std::make_shared<FileFolderBackend>(home_dir);
    case ChannelType::kSharedFile:
      return std::make_shared<SharedFileBackend>(home_dir);
  }
  return nullptr;
}

void ShutdownBackends() { GzCompressor::Shutdown(); }

}  // namespace Logging
