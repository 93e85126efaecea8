#include "trelvik/core/debug/assertion.h"

#include <gmock/gmock.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>

#include "tests/support/temp_dir.h"

[[gnu::noinline]] void FailByName() {
  AssertionFailed("x > 0", "f", 3);
  _exit(0);
}

namespace {

using testing::ExitedWithCode;
using testing::MatchesRegex;

const std::string kMessage = "Assertion failed: x > 0, file f, line 3\n";

void PrintEvent(Common::EventLevel level, uint32_t module, uint32_t code, const char* text) {
  fprintf(stderr, "[%d %u %u %s]\n", static_cast<int>(level), module, code, text);
}

void Fail() {
  errno = EXDEV;
  AssertionFailed("x > 0", "f", 3);
  if (errno != EXDEV) _exit(1);
}

// Ends with status 0 when the assertion returned and left errno alone.
[[noreturn]] void FailInMode(const char* mode, AssertionLogger logger = PrintEvent,
                             void (*fail)() = Fail) {
  setenv("TARVION_SAFE_ASSERT", mode, 1);
  AssertionSetLogger(logger);
  fail();
  _exit(0);
}

// The mode is read once, so each case needs a process that has been started afresh.
class Assertion : public testing::Test {
 protected:
  Assertion() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }

  static testing::Matcher<const std::string&> Prints(const std::string& text) { return text; }
};

TEST_F(Assertion, ByDefaultReportsMessageAndStackAndGoesOn) {
  const std::string stack = "([^\n]*\\+0x[^\n]*\n)+";
  EXPECT_EXIT(FailInMode(""), ExitedWithCode(0),
              MatchesRegex(kMessage + "\\[5 0 27 Assertion failed: x > 0, file f, line 3]\n" +
                           stack + "\\[5 0 27 " + stack));
}

TEST_F(Assertion, DoesWhatTheModeSays) {
  EXPECT_EXIT(FailInMode("off"), ExitedWithCode(0), Prints(""));
  EXPECT_EXIT(FailInMode("0x4"), ExitedWithCode(0), Prints(kMessage));
  EXPECT_EXIT(FailInMode("break msgbox stack"), ExitedWithCode(0), Prints(""));
  EXPECT_EXIT(FailInMode("log abort"), testing::KilledBySignal(SIGABRT), Prints(kMessage));
}

TEST_F(Assertion, LongMessageIsCut) {
  const auto fail = [] { AssertionFailed(std::string(600, 'x').c_str(), "f", 3); };
  EXPECT_EXIT(FailInMode("log", nullptr, fail), ExitedWithCode(0),
              Prints("Assertion failed: " + std::string(539 - 18, 'x') + "\n"));
}

TEST_F(Assertion, OneInsideTheSinkGoesToStandardErrorOnly) {
  const auto failing_sink = [](Common::EventLevel, uint32_t, uint32_t, const char*) { Fail(); };
  EXPECT_EXIT(FailInMode("event", failing_sink), ExitedWithCode(0), Prints(kMessage));
}

TEST_F(Assertion, LogFileIsAppendedToIfItOpens) {
  const auto fail_into_file = [] {
    const TestSupport::TempDir temp;
    TestSupport::WriteFile(temp / "log", "earlier\n");
    setenv("TARVION_SAFE_ASSERT_LOGFILE", (temp / "log").c_str(), 1);
    Fail();
    std::cerr << "file: " << TestSupport::ReadFile(temp / "log");
  };
  EXPECT_EXIT(FailInMode("log", nullptr, fail_into_file), ExitedWithCode(0),
              Prints("file: earlier\n" + kMessage));

  const auto fail_into_nowhere = [] {
    setenv("TARVION_SAFE_ASSERT_LOGFILE", "/dev/null/log", 1);
    Fail();
  };
  EXPECT_EXIT(FailInMode("log", nullptr, fail_into_nowhere), ExitedWithCode(0), Prints(kMessage));
}

TEST_F(Assertion, TheStackBeginsWithTheCallerByName) {
  EXPECT_EXIT(FailInMode("log stack", nullptr, FailByName), ExitedWithCode(0),
              testing::ContainsRegex("^" + kMessage + "[^\n]* FailByName\\(\\) "));
}

}  // namespace
