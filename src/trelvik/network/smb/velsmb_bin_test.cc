#include "trelvik/network/smb/velsmb_bin.h"

#include <gmock/gmock.h>
#include <pthread.h>

#include <csignal>
#include <thread>

#include "trelvik/network/smb/testing/fake_helper.h"

namespace LinuxEx {
namespace {

using testing::HasSubstr;
using testing::Not;
using TestSupport::FakeHelper;
using TestSupport::Lines;

const VelsmbBin kShell("/bin/sh");

TEST(VelsmbBin, ThePasswordTravelsOnStandardInputOnly) {
  FakeHelper helper;
  const Credentials login(u"zoë", u"pä55 word");
  EXPECT_EQ(VelsmbBin(helper.Path()).Execute({"shares", "a", "b"}, &login), 1);
  EXPECT_EQ(helper.TakeCalls(), Lines{"shares a b zoë - <pä55 word"});
  EXPECT_THAT(helper.LastEnvironment(), HasSubstr("VELSMB_SECPASSWD=1\n"));
  EXPECT_THAT(helper.LastEnvironment(), Not(HasSubstr("55 word")));
}

TEST(VelsmbBin, HalfALoginIsNone) {
  FakeHelper helper;
  for (const Credentials& half : {Credentials(u"ann", u""), Credentials(u"", u"secret")}) {
    VelsmbBin(helper.Path()).Execute({"status", "pc"}, &half);
    EXPECT_EQ(helper.TakeCalls(), Lines{"status pc"});
    EXPECT_THAT(helper.LastEnvironment(), Not(HasSubstr("VELSMB_SECPASSWD")));
  }
}

TEST(VelsmbBin, SurvivesAHelperThatLeavesThePasswordUnread) {
  const Credentials larger_than_a_pipe(u"ann", Common::String(1 << 20, u'x'));
  EXPECT_EQ(kShell.Execute({"-c", "exit 5"}, &larger_than_a_pipe), 5);
}

TEST(VelsmbBin, DeliversCompleteLinesOfAnyLength) {
  FakeHelper helper;
  const std::string long_line(10'000, 'x');
  helper.Answer("*", "a\r\n\n" + long_line + "\nunfinished", 12);
  Lines lines;
  const auto collect = [&](std::string_view line) { lines.emplace_back(line); };
  EXPECT_EQ(VelsmbBin(helper.Path()).Execute({"masters"}, nullptr, collect), 12);
  EXPECT_EQ(lines, (Lines{"a\r", "", long_line}));
}

TEST(VelsmbBin, ASignalDoesNotEndTheOutput) {
  struct sigaction interrupt {};
  struct sigaction previous {};
  interrupt.sa_handler = [](int) {};
  sigaction(SIGUSR1, &interrupt, &previous);
  Lines lines;
  {
    const std::jthread signaller([reader = pthread_self()](const std::stop_token& stop) {
      while (!stop.stop_requested()) {
        pthread_kill(reader, SIGUSR1);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
      }
    });
    kShell.Execute({"-c", "printf fir; sleep 0.2; echo st; echo second"}, nullptr,
                   [&](std::string_view line) { lines.emplace_back(line); });
  }
  sigaction(SIGUSR1, &previous, nullptr);
  EXPECT_EQ(lines, (Lines{"first", "second"}));
}

TEST(VelsmbBin, NoHelperAndAKilledHelperAreFailures) {
  const VelsmbBin none("");
  EXPECT_EQ(none.Execute({"masters"}), -1);
  EXPECT_EQ(VelsmbBin::WaitExit(none.ExecuteNoWait({"umount", "x"})), -1);
  EXPECT_EQ(kShell.Execute({"-c", "kill -KILL $$"}), -1);
}

TEST(VelsmbBin, AGivenEnvironmentReplacesOurs) {
  setenv("SMB_TEST_OURS", "1", 1);
  const VelsmbBin::Arguments tell = {"-c", "exit $((SMB_TEST_OURS + GIVEN))"};
  EXPECT_EQ(VelsmbBin::WaitExit(kShell.ExecuteNoWait(tell)), 1);
  EXPECT_EQ(VelsmbBin::WaitExit(kShell.ExecuteNoWait(tell, Lines{"GIVEN=10"})), 10);
  unsetenv("SMB_TEST_OURS");
}

}  // namespace
}  // namespace LinuxEx
