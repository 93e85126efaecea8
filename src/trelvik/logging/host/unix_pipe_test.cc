#include "trelvik/logging/host/unix_pipe.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <filesystem>
#include <functional>

#include "tests/support/temp_dir.h"

namespace Logging {
namespace {

class UnixPipeTest : public testing::Test {
 protected:
  std::optional<Pipe> Connect() const { return Pipe::Connect(name_, DeadlineAfter({})); }

  // The child ends without cleaning up. True when it succeeded.
  static bool InChild(const std::function<bool()>& work) {
    const pid_t child = fork();
    if (child == 0) _exit(work() ? 0 : 1);
    int status = -1;
    return waitpid(child, &status, 0) == child && status == 0;
  }

  const std::string name_ = "logging-test-" + std::to_string(getpid());
  const std::string path_ = UnixPipe::PathOf(name_);
};

TEST_F(UnixPipeTest, ReplacesOnlyTheSocketOfADeadProcess) {
  ASSERT_TRUE(InChild([&] { return (new UnixPipe(name_))->GetHandle() >= 0; }));
  ASSERT_TRUE(std::filesystem::is_socket(path_));
  {
    const UnixPipe live(name_);
    EXPECT_GE(live.GetHandle(), 0);
    EXPECT_EQ(std::filesystem::status(path_).permissions(), std::filesystem::perms{0600});
    EXPECT_EQ(UnixPipe(name_).GetHandle(), -1);
    EXPECT_TRUE(Connect());
  }
  EXPECT_FALSE(std::filesystem::exists(path_));

  TestSupport::WriteFile(path_, "no socket");
  EXPECT_EQ(UnixPipe(name_).GetHandle(), -1);
  EXPECT_TRUE(std::filesystem::remove(path_));
}

TEST_F(UnixPipeTest, TurnsAwayAnotherUserWhoGotPastTheMode) {
  UnixPipe listener(name_);
  ASSERT_EQ(chmod(path_.c_str(), 0666), 0);
  constexpr uid_t kNobody = 65534;
  if (geteuid() != 0 || !InChild([] { return setuid(kNobody) == 0; })) {
    GTEST_SKIP() << "cannot become another user";
  }
  ASSERT_TRUE(InChild([&] { return setuid(kNobody) == 0 && Connect(); }));
  EXPECT_FALSE(listener.Accept());
  ASSERT_TRUE(Connect());
  EXPECT_TRUE(listener.Accept());
}

TEST_F(UnixPipeTest, APeerWhoLeftOrNeverReadsOnlyFailsTheSend) {
  UnixPipe listener(name_);
  const std::optional<Pipe> deaf = Connect();
  const auto soon = DeadlineAfter(std::chrono::milliseconds(50));
  EXPECT_FALSE(Pipe(listener.Accept(), soon).Send(std::string(16 << 20, 'x')));
  ASSERT_TRUE(Connect());
  EXPECT_FALSE(Pipe(listener.Accept(), soon).Send("too late"));
}

}  // namespace
}  // namespace Logging
