#include <filesystem>

#include "tests/support/command.h"
#include "trelvik/logging/testing/fixtures.h"

namespace Logging::Testing {
namespace {

namespace fs = std::filesystem;
using testing::MatchesRegex;
using TestSupport::RunCommand;
using TestSupport::ShellQuote;

constexpr char kConsole[] = "Start\nred text\n";

using InitializeTest = LoggingTest;

TEST_F(InitializeTest, ANamedChannelBecomesTheDefaultLogScope) {
  if (RanInOwnProcess()) return;
  {
    const Initialize logging({.LogFolder = folder_.Path()}, "main", "screen");
    EXPECT_THAT(Logger().GetLinks(nullptr), testing::ElementsAre("debugger", "screen"));
    Say(nullptr, "kept");
  }
  EXPECT_THAT(RunCommand("gunzip -c " + ShellQuote(folder_ / "main.0.log.gz")).output,
              testing::EndsWith("I00000000: kept\n"));
}

// Whole runs of testing/probe_main.cc, which sets logging up as the tool does.
class ProgramRunTest : public LoggingTest {
 protected:
  // A copy that any user can run, and that has a folder of its own for configuration files.
  ProgramRunTest() {
    fs::permissions(folder_.Path(), fs::perms{0755});
    for (const char* name : {"bin", "run"}) {
      fs::create_directory(folder_ / name);
      fs::permissions(folder_ / name, fs::perms{0755});
    }
    for (const char* file : {"logging_probe", "logging_probe.dat", "../lib/libplinth.so.1"}) {
      fs::copy(TestSupport::ProgramPath(file), folder_ / "bin");
    }
  }

  std::string Command(const std::string& launcher) const {
    return "cd " + ShellQuote(folder_ / "run") + " && LD_LIBRARY_PATH=../bin " + launcher +
           " ../bin/logging_probe 2>&1";
  }

  void ExpectNormalRun(const std::string& launcher = "") const {
    EXPECT_THAT(RunCommand(Command(launcher)), testing::FieldsAre(0, kConsole));
  }
};

TEST_F(ProgramRunTest, LinesHaveTheirLayoutInEveryZone) {
  const std::pair<std::string, std::string> zones[] = {
      {"Asia/Kolkata", "\\+05:30"}, {"UTC", "\\+00:00"}, {"Pacific/Marquesas", "-09:30"}};
  for (const auto& [zone, designator] : zones) {
    fs::remove(folder_ / "run/cvt_event.log");
    ExpectNormalRun("TZ=" + zone);
    const std::string lead =
        "[0-9]{4}(-[0-9]{2}){2}T([0-9]{2}:){3}[0-9]{3}" + designator + " [0-9]+ ";
    EXPECT_THAT(Read("run/cvt_event.log"),
                MatchesRegex(lead + "I00000000: Start\n" + lead + "W00000000: red text\n"));
  }
}

TEST_F(ProgramRunTest, AFileBesideTheExecutableHoldsFromTheFirstEvent) {
  TestSupport::WriteFile(
      folder_ / "bin/any.config",
      R"(<config><logging><setlevel id="kiv" level="error"/></logging></config>)");
  ExpectNormalRun();
  EXPECT_THAT(Read("run/cvt_kiv.log"), MatchesRegex("[^\n]* E00000000: trouble\n"));
}

TEST_F(ProgramRunTest, WhereOthersCanBringFilesButNotReplaceTheProgramNoneIsObeyed) {
  TestSupport::WriteFile(
      folder_ / "bin/any.config",
      R"(<config><logging><setlevel id="kiv" level="error"/></logging></config>)");
  for (const auto& [mode, is_obeyed] : {std::pair{0777, true}, {01777, false}}) {
    fs::permissions(folder_ / "bin", static_cast<fs::perms>(mode));
    fs::remove(folder_ / "run/cvt_kiv.log");
    ExpectNormalRun();
    EXPECT_EQ(Read("run/cvt_kiv.log").find("detail") == std::string::npos, is_obeyed) << mode;
  }
}

TEST_F(ProgramRunTest, AReadOnlyFolderLeavesTheConsole) {
  const std::string as_user =
      geteuid() == 0 ? "setpriv --reuid=65534 --regid=65534 --clear-groups" : "";
  if (RunCommand(as_user + " true").status != 0) GTEST_SKIP() << "cannot become an ordinary user";
  fs::permissions(folder_ / "run", fs::perms{0555});
  ExpectNormalRun(as_user);
  EXPECT_TRUE(fs::is_empty(folder_ / "run"));
}

TEST_F(ProgramRunTest, ASecondRunInTheSameFolderLeavesTheFirstOnesLogAlone) {
  // The first run lasts until the second, which starts at its last line, has ended.
  const std::string pipe = ShellQuote(folder_ / "pipe");
  const auto result =
      RunCommand("mkfifo " + pipe + " && (" + Command("") + " wait < " + pipe +
                 "; echo first $?) | { exec 3> " + pipe + "; read a; read b; " +
                 "echo $a; echo $b; " + Command("") + "; echo second $?; exec 3>&-; cat; }");
  EXPECT_EQ(result.output, std::string(kConsole) + kConsole + "second 0\nfirst 0\n");
  EXPECT_THAT(Read("run/cvt_event.log"), MatchesRegex("[^\n]*Start\n[^\n]*red text\n"));
}

}  // namespace
}  // namespace Logging::Testing
