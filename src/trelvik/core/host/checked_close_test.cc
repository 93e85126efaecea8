#include <gtest/gtest.h>

#include <csignal>
#include <string>

#include "tests/support/command.h"

namespace {

TEST(CheckedClose, ReactsAsTheEnvironmentSays) {
  const struct {
    std::string environment;
    std::string how;
    int status;
  } cases[] = {
      {"-u TARVION_SAFE_CLOSE", "close", 128 + SIGABRT},
      {"-u TARVION_SAFE_CLOSE", "fclose", 128 + SIGABRT},
      {"-u TARVION_SAFE_CLOSE", "unchecked", 0},
      {"-u TARVION_SAFE_CLOSE", "library", 0},
      {"TARVION_SAFE_CLOSE=abort,break", "close", 128 + SIGTRAP},
      {"TARVION_SAFE_CLOSE=do-abort", "close", 128 + SIGABRT},
      {"TARVION_SAFE_CLOSE=", "close", 0},
  };
  const std::string program = TestSupport::ShellQuote(TestSupport::ProgramPath("bad_close"));
  for (const auto& c : cases) {
    const std::string command = "ulimit -c 0; env " + c.environment + ' ' + program + ' ' + c.how;
    EXPECT_EQ(TestSupport::RunCommand(command).status, c.status) << command;
  }
}

}  // namespace
