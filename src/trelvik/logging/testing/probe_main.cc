// Sets logging up as the tool does, in the current folder, and logs a few lines. With an argument
// it then goes on running until its standard input ends.

#include <cstdio>
#include <filesystem>

#include "trelvik/logging/initialize.h"
#include "trelvik/logging/log.h"

namespace {

void TuneFile(const char* channel, const char* file) {
  Logging::FileConfig config(file, /*append=*/true, 1 << 20, /*one_day=*/false);
  config.Level = Logging::kDebug;
  Logging::TuneChannel(channel, config);
}

}  // namespace

int main(int argc, char**) {
  Logging_SetDefaultChannel("panic");
  Logging::InitConfig start;
  start.LogFolder = std::filesystem::current_path();
  start.ControlPipe = true;
  start.Listener = true;
  start.XmlConfigType = Logging::InitConfig::kAllFiles;
  const Logging::Initialize logging(start);

  TuneFile(nullptr, "cvt_event.log");
  Logging::ConsoleConfig console;
  console.Flags = OF_NATIVE_EOL | OF_DUMPERROR | OF_HIGHLIGHT | OF_TZD;
  Logging::TuneChannel("event_log_io", console);
  Logging_LinkChannel("event_log_io", nullptr);
  TuneFile("kiv", "cvt_kiv.log");
  TuneFile("curl", "cvt_curl.log");

  Log(LOG_TAG, Logging::kDebug, Logging::Channel("kiv"), "detail");
  Log(LOG_TAG, Logging::kError, Logging::Channel("kiv"), "trouble");
  Log(LOG_TAG, Logging::kInformation, "Start");
  Log(LOG_TAG, Logging::kWarning, "\033[1;31m%s\033[0m text", "red");

  while (argc > 1 && std::getchar() != EOF) {
  }
  return 0;
}
