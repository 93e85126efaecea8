#include "trelvik/logging/testing/log_files.h"

#include <algorithm>
#include <filesystem>
#include <random>
#include <thread>

#include "tests/support/command.h"

namespace Logging::Testing {

LogFilesTest::LogFilesTest() {
  FileConfig panic = BareFile("");
  panic.File = panic_folder_ / "panic.log";
  TuneChannel("panic", panic);
}

LoggingResult LogFilesTest::Tune(const ChannelConfig& config) {
  const std::unique_ptr<ChannelConfig> bare = config.Clone();
  bare->Flags &= OF_DEBUG;
  return TuneChannel(kChannel, *bare);
}

void LogFilesTest::WriteAndFlush(const std::string& text) {
  Logging_LogBuffer(kChannel, kCritical, text.data(), text.size());
}

std::string LogFilesTest::Get(const char* property) {
  std::string value;
  const LoggingResult failure = Logger().GetProperty(kChannel, property, value);
  return failure ? "error " + std::to_string(failure) : value;
}

LoggingResult LogFilesTest::Set(const char* property, const char* value) {
  return Logger().SetProperty(kChannel, property, value);
}

LogScopeConfig LogFilesTest::Scope(enum LogScopeConfig::Compression compression, uint32_t max_size,
                                   uint32_t max_files) const {
  LogScopeConfig config("t", max_size, max_files, compression, /*one_day=*/false);
  config.Folder = folder_.Path();
  return config;
}

void LogFilesTest::Put(const std::string& name, const std::string& content,
                       std::chrono::hours age) const {
  TestSupport::WriteFile(folder_ / name, content);
  std::filesystem::last_write_time(folder_ / name, std::chrono::file_clock::now() - age);
}

Lines LogFilesTest::Files() const {
  Lines names;
  for (const auto& entry : std::filesystem::directory_iterator(folder_.Path())) {
    names.push_back(entry.path().filename());
  }
  std::ranges::sort(names);
  return names;
}

std::string LogFilesTest::Gunzip(const std::string& name) const {
  const TestSupport::CommandResult result =
      TestSupport::RunCommand("gunzip -c " + TestSupport::ShellQuote(folder_ / name));
  EXPECT_EQ(result.status, 0) << name;
  return result.output;
}

int LogFilesTest::Shell(const std::string& commands) const {
  using TestSupport::ShellQuote;
  const std::string setting = "cd " + ShellQuote(folder_.Path()) + " || exit; WRITER=" +
                              ShellQuote(TestSupport::ProgramPath("logging_writer")) + "; ";
  return TestSupport::RunCommand(setting + commands).status;
}

std::string Noise(size_t length) {
  std::minstd_rand random(length);
  std::string text(length, ' ');
  std::ranges::generate(text, [&] { return '!' + random() % ('~' - '!'); });
  return text;
}

bool Eventually(const std::function<bool()>& condition) {
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  while (!condition()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  return true;
}

}  // namespace Logging::Testing
