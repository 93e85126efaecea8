// Another process that writes logs into the current folder:
//
//   shared NAME COUNT LIMIT   the lines "NAME 0" and so on into shared.log
//   crash TEXT                "flushed" into t.0.log.gz, then TEXT; dies with part of it written
//   exit                      "last words" into the log of ConfigureChannels; exits unstopped

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "trelvik/logging/initialize.h"
#include "trelvik/logging/log.h"

namespace {

void WriteShared(const std::string& name, int count, uint32_t max_size) {
  Logging::SharedFileConfig config;
  config.Flags = 0;
  config.File = "shared.log";
  config.MaxSize = max_size;
  config.Timeout = 120'000;  // On a busy machine, the lock's holder may have to wait for its turn.
  Logging::TuneChannel(nullptr, config);
  for (int line = 0; line < count; ++line) {
    Log(LOG_TAG, Logging::kInformation, "%s %i", name.c_str(), line);
  }
}

void Crash(const std::string& text) {
  Logging::LogScopeConfig config;
  config.Flags = 0;
  config.Prefix = "t";
  Logging::TuneChannel(nullptr, config);
  Log(LOG_TAG, Logging::kCritical, "flushed");
  const auto size = [] { return std::filesystem::file_size("t.0.log.gz"); };
  const uintmax_t flushed = size();
  Logging_LogBuffer(nullptr, Logging::kInformation, text.data(), text.size());
  while (size() < flushed + 1000) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  std::raise(SIGKILL);
}

void Exit() {
  Logging::Initialize::ConfigureChannels("program", nullptr);
  Log(LOG_TAG, Logging::kInformation, "last words");
  std::exit(0);
}

}  // namespace

int main(int argc, char** argv) {
  const std::vector<std::string> words(argv + 1, argv + argc);
  Logging::InitConfig start;
  start.LogFolder = std::filesystem::current_path();
  const Logging::Initialize logging(start);

  const std::string& mode = words.at(0);
  if (mode == "shared") WriteShared(words.at(1), std::stoi(words.at(2)), std::stoi(words.at(3)));
  if (mode == "crash") Crash(words.at(1));
  if (mode == "exit") Exit();
  return 0;
}
