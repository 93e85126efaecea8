// Another process that writes logs into the current folder:
//
//   shared NAME COUNT LIMIT   the lines "NAME 0" and so on into shared.log
//   crash TEXT                "flushed" into t.0.log.gz, then TEXT; dies with part of it written
//   exit                      "last words" into the log of ConfigureChannels; exits unstopped
//   twice PATH...             two channels for each path, with a file for each day, write that path
//   everywhere TEXT           the text into the same three channels as "fork"
//   orphan                    forks a child that writes "child" into them until there is a file
//                             "stop", and kills itself
//   fork LAST                 forks while threads log to a gzip scope, a plain one and a file; the
//                             child writes "child" into each and, if it is not the last, the parent
//                             waits for it and writes "parent"
//   anew                      forks a child that writes "child" into the same three all the time,
//                             closes them, sets them up again and writes "parent"; then kills it
//   daemon COMMAND ROOT       sets up the same three as root, with a limit of 1000 bytes, and
//                             "dated" with a date in its name; writes "first words", runs COMMAND,
//                             makes ROOT its root, and as another user writes 3000 bytes and "last
//                             words" into each
//   background                sets up file.log as root, with a limit of 1000 bytes, and goes into
//                             the background; there it writes a line, and as another user 3000
//                             bytes and "last words"
//   children COUNT            keeps a log scope of each compression while one child writes the
//                             lines "...0" and so on into each and exits, and another writes "late"
//                             and ends without a word once that can be read; a third writes
//                             "flushed", flushes and ends so; then writes "parent"

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "trelvik/logging/initialize.h"
#include "trelvik/logging/log.h"
#include "trelvik/logging/manager/logging_manager.h"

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

void TuneEverything(uint32_t max_size = Logging::kNoLimit) {
  using Logging::LogScopeConfig;
  Logging::TuneChannel("gzip",
                       LogScopeConfig("gzip", max_size, 3, LogScopeConfig::kChunkedGzip, false));
  Logging::TuneChannel("plain",
                       LogScopeConfig("plain", max_size, 3, LogScopeConfig::kPlain, false));
  Logging::TuneChannel("file", Logging::FileConfig("file.log", true, max_size, false));
}

void WriteTwice(const std::string& path) {
  for (const char* channel : {"one", "two"}) {
    Logging::FileConfig config(path.c_str(), true, Logging::kNoLimit, /*one_day=*/true);
    config.Flags = 0;
    Logging::TuneChannel(channel, config);
  }
  for (const char* channel : {"one", "two"}) {
    Log(LOG_TAG, Logging::kInformation, Logging::Channel(channel), "%s", path.c_str());
  }
}

void LeaveOrphan() {
  TuneEverything();
  if (fork() == 0) {
    alarm(20);
    while (!std::filesystem::exists("stop")) {
      LogEverywhere(Logging::kCritical, "child");
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    std::exit(0);
  }
  std::raise(SIGKILL);
}

int Fork(bool parent_stays) {
  TuneEverything();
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

void SetUpAnew() {
  TuneEverything();
  const pid_t child = fork();
  if (child == 0) {
    for (;;) {
      alarm(20);
      LogEverywhere(Logging::kCritical, "child");
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
  }
  Logging::Logger().RemoveChannel("re:.*");
  // A child looks at a file once a second.
  std::this_thread::sleep_for(std::chrono::milliseconds(1500));
  TuneEverything();
  LogEverywhere(Logging::kCritical, "parent");
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
}

int BecomeAnotherUser(const std::string& command, const std::string& root) {
  constexpr uint32_t kLimit = 1000;
  constexpr uid_t kUser = 65534;
  TuneEverything(kLimit);
  Logging::TuneChannel("dated", Logging::FileConfig("dated-{date}.log", true, kLimit, false));
  const auto write = [](const std::string& text) {
    LogEverywhere(Logging::kCritical, text.c_str());
    Log(LOG_TAG, Logging::kCritical, Logging::Channel("dated"), "%s", text.c_str());
  };
  write("first words");
  if (std::system(command.c_str()) != 0 || chroot(root.c_str()) != 0) return 1;
  if (setresgid(kUser, kUser, kUser) != 0 || setresuid(kUser, kUser, kUser) != 0) return 1;
  for (int line = 0; line < 30; ++line) write(std::string(100, '.'));
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));  // For another date.
  for (int line = 0; line < 2; ++line) write("last words");      // The first may fill the log.
  return 0;
}

void GoIntoBackground() {
  Logging::TuneChannel(nullptr, Logging::FileConfig("file.log", true, 1000, false));
  if (fork() != 0) _exit(0);
  alarm(20);
  Log(LOG_TAG, Logging::kInformation, "first words");
  if (setresuid(65534, 65534, 65534) != 0) _exit(1);
  Log(LOG_TAG, Logging::kInformation, "%s", std::string(3000, '.').c_str());
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));  // Until it looks again.
  for (int line = 0; line < 2; ++line) Log(LOG_TAG, Logging::kInformation, "last words");
  std::exit(0);
}

// Each has its index as compression.
constexpr const char* kScopes[] = {"text", "chain", "rotated"};

void LogToScopes(int level, const std::string& text) {
  for (const char* scope : kScopes) {
    Log(LOG_TAG, level, Logging::Channel(scope), "%s", text.c_str());
  }
}

bool CanReadInAll(const std::string& line) {
  return std::ranges::all_of(kScopes, [&](const std::string& scope) {
    std::ifstream file(scope + ".forked.log");
    for (std::string found; std::getline(file, found);) {
      if (found == line) return true;
    }
    return false;
  });
}

int Children(int count) {
  for (uint32_t compression = 0; compression < std::size(kScopes); ++compression) {
    Logging::LogScopeConfig config;
    config.Flags = 0;
    config.MaxSize = Logging::kNoLimit;
    config.Compression = compression;
    Logging::TuneChannel(kScopes[compression], config);
  }
  LogToScopes(Logging::kCritical, "parent");
  if (fork() == 0) {
    alarm(20);
    for (int line = 0; line < count; ++line)
      LogToScopes(Logging::kInformation, std::string(60, '.') + std::to_string(line));
    std::exit(0);
  }
  if (fork() == 0) {
    alarm(20);
    LogToScopes(Logging::kInformation, "late");
    while (!CanReadInAll("late")) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    _exit(0);
  }
  if (fork() == 0) {
    alarm(20);
    LogToScopes(Logging::kInformation, "flushed");
    Logging_FlushBuffers();
    _exit(0);
  }
  int failures = 0;
  for (int status = 0; wait(&status) > 0;) failures += status != 0;
  LogToScopes(Logging::kCritical, "parent");
  return failures;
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
  if (mode == "twice") std::for_each(words.begin() + 1, words.end(), WriteTwice);
  if (mode == "everywhere") {
    TuneEverything();
    LogEverywhere(Logging::kCritical, words.at(1).c_str());
  }
  if (mode == "orphan") LeaveOrphan();
  if (mode == "fork") return Fork(words.at(1) != "child");
  if (mode == "anew") SetUpAnew();
  if (mode == "daemon") return BecomeAnotherUser(words.at(1), words.at(2));
  if (mode == "background") GoIntoBackground();
  if (mode == "children") return Children(std::stoi(words.at(1)));
  return 0;
}
