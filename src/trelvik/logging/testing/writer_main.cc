// Another process that writes logs into the current folder:
//
//   shared NAME COUNT LIMIT   the lines "NAME 0" and so on into shared.log
//   crash TEXT                "flushed" into t.0.log.gz, then TEXT; dies with part of it written
//   exit                      "last words" into the log of ConfigureChannels; exits unstopped
//   fork LAST                 forks while threads log to a gzip scope, a plain one and a file; the
//                             child writes "child" into each and, if it is not the last, the parent
//                             waits for it and writes "parent"

#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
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

void LogEverywhere(int level, const char* text) {
  for (const char* channel : {"gzip", "plain", "file"}) {
    Log(LOG_TAG, level, Logging::Channel(channel), "%s", text);
  }
}

int Fork(bool parent_stays) {
  using Logging::LogScopeConfig;
  constexpr uint32_t kNoLimit = Logging::kNoLimit;
  Logging::TuneChannel("gzip",
                       LogScopeConfig("gzip", kNoLimit, 3, LogScopeConfig::kChunkedGzip, false));
  Logging::TuneChannel("plain",
                       LogScopeConfig("plain", kNoLimit, 3, LogScopeConfig::kPlain, false));
  Logging::TuneChannel("file", Logging::FileConfig("file.log", true, kNoLimit, false));
  std::atomic<bool> done = false;
  std::vector<std::jthread> threads(4);
  for (std::jthread& thread : threads) {
    thread = std::jthread([&] {
      while (!done) LogEverywhere(Logging::kInformation, "noise");
    });
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(20));

  const pid_t parent = getpid();
  const pid_t child = fork();
  if (child == 0) {
    alarm(20);
    LogEverywhere(Logging::kCritical, "child");
    while (!parent_stays && getppid() == parent) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    std::exit(0);
  }
  if (!parent_stays) _exit(0);
  int status = -1;
  waitpid(child, &status, 0);
  done = true;
  threads.clear();
  LogEverywhere(Logging::kCritical, "parent");
  return status;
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
  if (mode == "fork") return Fork(words.at(1) != "child");
  return 0;
}
