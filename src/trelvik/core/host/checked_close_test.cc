#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <string>

#include "tests/support/command.h"
#include "tests/support/temp_dir.h"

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

// Whoever starts a set-group-ID program, or a set-user-ID one, chooses nothing for it.
TEST(CheckedClose, AProgramWithRightsThatItsCallerLacksHeedsNoVariable) {
  const TestSupport::TempDir folder;
  const std::string program = folder / "program";
  std::filesystem::copy_file(TestSupport::ProgramPath("bad_close"), program);
  struct statvfs mount {};
  if (chown(program.c_str(), -1, 65534) != 0 || chmod(program.c_str(), 02755) != 0 ||
      statvfs(program.c_str(), &mount) != 0 || (mount.f_flag & ST_NOSUID) != 0) {
    GTEST_SKIP() << "needs a second group";
  }
  const std::string command =
      "ulimit -c 0; TARVION_SAFE_CLOSE= " + TestSupport::ShellQuote(program) + " close";
  EXPECT_EQ(TestSupport::RunCommand(command).status, 128 + SIGABRT);
}

}  // namespace
