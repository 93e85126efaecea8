#include <fcntl.h>

#include "platform/unique_fd.h"
#include "trelvik/logging/testing/fixtures.h"

namespace Logging::Testing {
namespace {

using Platform::UniqueFd;

class ConsoleBackendTest : public LoggingTest {
 protected:
  static void Tune(uint32_t flags) {
    ConsoleConfig config;
    config.Flags = flags;
    ASSERT_EQ(TuneChannel("console", config), LOGGING_RC_NOERROR);
  }

  // Runs `work` with standard output or error sent to `target`.
  static void Divert(int stream, const UniqueFd& target, const std::function<void()>& work) {
    std::fflush(nullptr);
    const UniqueFd saved(dup(stream));
    dup2(target.Get(), stream);
    work();
    dup2(saved.Get(), stream);
  }

  std::string Capture(int stream, const std::function<void()>& work) const {
    Divert(stream, UniqueFd(creat((folder_ / "captured").c_str(), 0600)), work);
    return Read("captured");
  }
};

TEST_F(ConsoleBackendTest, WarningsGoToStandardErrorUnlessToldOtherwise) {
  const auto both_levels = [] {
    Log(LOG_TAG, kInformation, Channel("console"), "fine");
    Log(LOG_TAG, kWarning, Channel("console"), "odd");
  };
  Tune(OF_HIGHLIGHT);
  EXPECT_EQ(Capture(STDOUT_FILENO, both_levels), "fine\n");
  EXPECT_EQ(Capture(STDERR_FILENO, both_levels), "odd\n");
  Tune(OF_NOSTDERR);
  EXPECT_EQ(Capture(STDOUT_FILENO, both_levels), "fine\nodd\n");
}

TEST_F(ConsoleBackendTest, OnlyATerminalGetsColoursAndNoneGetsOtherSequences) {
  Tune(OF_HIGHLIGHT | OF_NOLF);
  const auto say = [] { Say("console", "a\033[1;31mb\033[2Jc\033\033[X[2J\033c\033[1"); };
  EXPECT_EQ(Capture(STDOUT_FILENO, say), "abc[2Jc");

  const UniqueFd master(posix_openpt(O_RDWR | O_NOCTTY));
  ASSERT_TRUE(master && unlockpt(master.Get()) == 0);
  Divert(STDOUT_FILENO, UniqueFd(open(ptsname(master.Get()), O_RDWR | O_NOCTTY)), say);
  std::string shown;
  for (char byte; read(master.Get(), &byte, 1) == 1;) shown += byte;
  EXPECT_EQ(shown, "\033[1;32ma\033[1;31mbc[2Jc\033[0m\033[0m");
}

TEST_F(ConsoleBackendTest, SequencesOfOneCharacterDoNotGetOutEither) {
  Tune(OF_NOLF);
  const auto say = [] {
    Say("console",
        "\xC2\x9B"
        "2J \xC2\033[X\x9B"
        "2J §Û");
  };
  EXPECT_EQ(Capture(STDOUT_FILENO, say),
            "??2J ?\x9B"
            "2J §Û");
}

}  // namespace
}  // namespace Logging::Testing
