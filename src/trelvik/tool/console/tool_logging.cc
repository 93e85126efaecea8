#include "trelvik/tool/console/tool_logging.h"

#include <filesystem>

#include "platform/missing_locks.h"
#include "trelvik/bridge/runtime/runtime_log.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/os_files.h"
#include "trelvik/tool/console/messages.h"

namespace Tool {
namespace {

constexpr char kEventLog[] = "cvt_event.log";
constexpr char kConsoleChannel[] = "event_log_io";
constexpr uint32_t kMaxLogSize = 1 << 20;

// In the system's bytes, since the folder's name need not be UTF-8.
std::string CurrentFolder() {
  std::error_code failure;
  const std::filesystem::path path = std::filesystem::current_path(failure);
  return failure ? "/" : path.native();
}

// The default channel has to be chosen before logging starts.
Logging::InitConfig PrepareStart() {
  Logging_SetDefaultChannel("panic");
  Logging::InitConfig start;
  start.LogFolder = CurrentFolder();
  start.ControlPipe = true;
  start.Listener = true;
  start.XmlConfigType = Logging::InitConfig::kAllFiles;
  return start;
}

void LogToFile(const char* channel, const char* file) {
  Logging::FileConfig config(file, /*append=*/true, kMaxLogSize, /*one_day=*/false);
  config.Level = Logging::kDebug;
  Logging::TuneChannel(channel, config);
}

void EchoOnConsole(bool verbose) {
  Logging::ConsoleConfig config;
  config.Level = verbose ? Logging::kDebug : Logging::kInformation;
  config.Flags = OF_NATIVE_EOL | OF_DUMPERROR | OF_HIGHLIGHT | OF_TZD;
  Logging::TuneChannel(kConsoleChannel, config);
  Logging_LinkChannel(kConsoleChannel, nullptr);
}

}  // namespace

ToolLogging::ToolLogging(bool verbose) : logging_(PrepareStart()) {
  LogToFile(nullptr, kEventLog);
  // Logging itself goes on in silence without its file.
  const bool keeps_log = Logging::IsWriting(nullptr);
  EchoOnConsole(verbose);
  LogToFile(Vornik::kRuntimeLogChannel, "cvt_kiv.log");
  LogToFile("curl", "cvt_curl.log");
  if (!keeps_log) Warn(LOG_TAG, Core::FormatString(TEXT_TOOL_NO_LOG, kEventLog));
}

}  // namespace Tool
