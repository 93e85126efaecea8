#include "trelvik/core/process/process.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <tuple>

#include "tests/support/temp_dir.h"
#include "trelvik/core/testing/assertion_watcher.h"
#include "trelvik/core/threads/thread.h"

namespace LinuxEx {
namespace {

std::string Drain(int fd) {
  std::string text;
  char buffer[256];
  for (ssize_t count; (count = read(fd, buffer, sizeof buffer)) > 0;) text.append(buffer, count);
  close(fd);
  return text;
}

std::string OutputOf(Process& process, std::vector<std::string> arguments) {
  int output;
  process.SetArgs(std::move(arguments));
  process.RemapProcessFd(STDOUT_FILENO, &output, true);
  EXPECT_GT(process.CreateNoWait(), 0);
  const std::string text = Drain(output);
  EXPECT_EQ(process.Wait(), 0);
  return text;
}

int StatusOf(std::vector<std::string> arguments) {
  Process process;
  process.SetArgs(std::move(arguments));
  process.SetWaitOnFinish(false);
  return WaitProcess(process.CreateNoWait());
}

TEST(Process, TheChildSeesItsOwnThreeDescriptorsAndItsRemaps) {
  std::vector<int> inheritable(50);
  for (int& fd : inheritable) fd = open("/dev/zero", O_RDONLY);
  Process process;
  int seventh;
  process.RemapProcessFd(7, &seventh, false);
  EXPECT_EQ(OutputOf(process, {"sh", "-c", "cd /proc/$$/fd; ls; readlink 0 2; true"}),
            "0\n1\n2\n7\n/dev/null\n/dev/null\n");
  close(seventh);
  for (const int fd : inheritable) close(fd);
}

TEST(Process, PipesMayBeAskedForOnTheNumbersThatNewPipesGet) {
  Process process;
  int ends[10];
  int second_request = 0;
  for (int fd = 3; fd < 10; ++fd) process.RemapProcessFd(fd, &ends[fd], fd != 4);
  process.RemapProcessFd(3, &second_request, true);
  process.SetArgs({"sh", "-c", "read word <&4; for n in 3 5 6 7 8 9; do echo $word$n >&$n; done"});
  ASSERT_GT(process.CreateNoWait(), 0);
  ASSERT_EQ(write(ends[4], "fd\n", 3), 3);
  close(ends[4]);
  for (const int fd : {3, 5, 6, 7, 8, 9}) {
    EXPECT_EQ(Drain(ends[fd]), "fd" + std::to_string(fd) + '\n');
  }
  EXPECT_EQ(second_request, -1);
  EXPECT_EQ(process.Wait(), 0);
  EXPECT_EQ(process.Wait(), -1);
}

TEST(Process, BuildsTheEnvironment) {
  for (const char* name : {"KEPT", "REMOVED", "CHANGED", "TARVION_ERROR_REPORT_FILE"}) {
    setenv(name, "old", 1);
  }
  Process inheriting, bare;
  for (const char* entry : {"CHANGED=1", "REMOVED", "CHANGED=2", "TARVION_ERROR_REPORT_FILE=x"}) {
    inheriting.SetEnviron(entry);
    bare.SetEnviron(entry);
  }
  bare.SetInheritEnviron(false);
  const char* show = "echo $KEPT ${REMOVED-none} $CHANGED ${TARVION_ERROR_REPORT_FILE-none}";
  EXPECT_EQ(OutputOf(inheriting, {"sh", "-c", show}), "old none 2 none\n");
  EXPECT_EQ(OutputOf(bare, {"env"}), "CHANGED=2\nTARVION_ERROR_REPORT_FILE=x\n");
}

TEST(Process, TellsHowTheChildEnded) {
  EXPECT_EQ(StatusOf({"/bin/sh", "-c", "exit 12"}), 12);
  EXPECT_EQ(StatusOf({"sh", "-c", "kill -9 $$"}), -1);
  EXPECT_EQ(StatusOf({"no-such-program"}), 127);
  EXPECT_EQ(StatusOf({}), -1);
}

TEST(Process, TheChildOfAThreadHasNoSignalBlocked) {
  Common::Thread([] {
    Process process;
    EXPECT_EQ(OutputOf(process, {"grep", "SigBlk", "/proc/self/status"}),
              "SigBlk:\t0000000000000000\n");
    return 0;
  }).Wait();
}

TEST(Process, AFailedLaunchLeavesNoPipeOpen) {
  const int first = Platform::UniqueFd(open("/dev/null", O_RDONLY)).Get();
  const auto open_ones = [first] {
    return std::tuple(fcntl(first, F_GETFD), fcntl(first + 1, F_GETFD), fcntl(first + 2, F_GETFD));
  };
  const auto before = open_ones();
  Process process;
  int input, output;
  process.SetArgs({"true"});
  process.RemapProcessFd(STDIN_FILENO, &input, false);
  process.RemapProcessFd(STDOUT_FILENO, &output, true);

  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  const rlimit one_pipe{static_cast<rlim_t>(first) + 3, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &one_pipe);
  const int pid = process.CreateNoWait();
  const int error = errno;
  setrlimit(RLIMIT_NOFILE, &usual);

  EXPECT_EQ(std::tuple(pid, error, input, output), std::tuple(-1, EMFILE, -1, -1));
  EXPECT_EQ(open_ones(), before);
}

TEST(Process, AForgottenChildIsAnAssertionAndIsCollected) {
  Common::Testing::AssertionWatcher assertions;
  int pid;
  {
    Process process;
    process.SetArgs({"true"});
    pid = process.CreateNoWait();
    EXPECT_EQ(process.CreateNoWait(), pid);
  }
  EXPECT_EQ(assertions.Take().size(), 2);
  EXPECT_EQ(kill(pid, 0), -1);
}

TEST(Process, LooksInTheCurrentFolderOnlyWhenPathSaysSo) {
  const TestSupport::TempDir folder;
  TestSupport::WriteFile(folder / "true", "#!/bin/sh\nexit 66\n");
  ASSERT_EQ(chmod((folder / "true").c_str(), 0755), 0);
  const auto run_true = [&folder](const char* path) {
    path != nullptr ? setenv("PATH", path, 1) : unsetenv("PATH");
    std::_Exit(chdir(folder.Path().c_str()) == 0 ? StatusOf({"true"}) : 1);
  };
  EXPECT_EXIT(run_true(nullptr), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(run_true("/nowhere::/bin"), testing::ExitedWithCode(66), "");
  EXPECT_EXIT(run_true("/nowhere:"), testing::ExitedWithCode(127), "");

  ASSERT_EQ(chmod((folder / "true").c_str(), 0644), 0);
  EXPECT_EXIT(run_true(":/bin"), testing::ExitedWithCode(0), "") << "passes by what may not be run";
}

}  // namespace
}  // namespace LinuxEx
