// For the tests of the channels that keep several files.
#pragma once

#include <chrono>
#include <string>

#include "trelvik/logging/testing/fixtures.h"

namespace Logging::Testing {

// Has one channel under test, which writes bare messages, and collects the panic messages.
class LogFilesTest : public LoggingTest {
 protected:
  static constexpr char kChannel[] = "log";

  LogFilesTest();

  static LoggingResult Tune(const ChannelConfig& config);
  static void Write(const std::string& text) { Say(kChannel, text); }
  static void WriteAndFlush(const std::string& text);
  static void Stop() { Logger().RemoveChannel(kChannel); }

  // The value, or "error" and the result.
  static std::string Get(const char* property);
  static LoggingResult Set(const char* property, const char* value);

  // A log scope in the test's folder.
  LogScopeConfig Scope(enum LogScopeConfig::Compression compression, uint32_t max_size = kNoLimit,
                       uint32_t max_files = 10) const;

  void Put(const std::string& name, const std::string& content, std::chrono::hours age = {}) const;
  // The names in the test's folder, sorted.
  Lines Files() const;
  // What the real gunzip makes of a file, which must be sound.
  std::string Gunzip(const std::string& name) const;
  // Runs shell commands in the test's folder, where $WRITER is testing/writer_main.cc.
  int Shell(const std::string& commands) const;
  std::string Panics() const { return TestSupport::ReadFile(panic_folder_ / "panic.log"); }

 private:
  TestSupport::TempDir panic_folder_;
};

// Printable text that hardly compresses.
std::string Noise(size_t length);

// Waits a generous while for the condition.
bool Eventually(const std::function<bool()>& condition);

}  // namespace Logging::Testing
