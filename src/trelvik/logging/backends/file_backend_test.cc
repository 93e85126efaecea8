#include "trelvik/logging/backends/file_backend.h"

#include <fcntl.h>
#include <linux/capability.h>
#include <sys/fsuid.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <thread>

#include "tests/support/command.h"
#include "tests/support/full_disk.h"
#include "tests/support/other_user.h"
#include "trelvik/logging/testing/log_files.h"

namespace Logging::Testing {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using TestSupport::WriteFile;

using FileBackendTest = LogFilesTest;

TEST_F(FileBackendTest, RotatesAfterTheLineThatPassesTheLimit) {
  TuneChannel("file", BareFile("a.log", 8));
  Say("file", "one");
  Say("file", "two");
  EXPECT_FALSE(fs::exists(folder_ / "a.log.bak")) << "exactly at the limit";
  for (const char* text : {"three", "four"}) Say("file", text);
  EXPECT_EQ(Read("a.log.bak"), "one\ntwo\nthree\n");
  EXPECT_EQ(Read("a.log"), "four\n");

  ASSERT_EQ(Logger().SetProperty("file", "maxSize", "5"), LOGGING_RC_NOERROR);
  Say("file", "5");
  EXPECT_EQ(Read("a.log.bak"), "four\n5\n");
  EXPECT_EQ(Read("a.log"), "");
  EXPECT_EQ(Panics(), "");
}

TEST_F(FileBackendTest, AFileFromAnEarlierDayRotatesAfterTheFirstLine) {
  Put("a.log", "old\n", std::chrono::hours(48));
  FileConfig config = BareFile("a.log");
  config.OneDay = true;
  TuneChannel("file", config);
  Say("file", "first");
  EXPECT_EQ(Read("a.log.bak"), "old\nfirst\n");
  EXPECT_EQ(Read("a.log"), "");
}

TEST_F(FileBackendTest, ADayThatIsNotOverRotatesNothing) {
  const struct {
    const char* name;
    std::string before;
    std::chrono::hours age;
  } cases[] = {{"only the new line", "", std::chrono::hours(48)},
               {"dated later than now", "later\n", std::chrono::hours(-48)},
               {"written before the clock was set", "early\n", std::chrono::hours(24 * 365 * 50)}};
  for (const auto& [name, before, age] : cases) {
    Put("a.log", before, age);
    Put("a.log.bak", "kept\n", std::chrono::hours(72));
    FileConfig config = BareFile("a.log");
    config.OneDay = true;
    TuneChannel("file", config);
    for (const char* line : {"1", "2"}) Say("file", line);
    EXPECT_EQ(Read("a.log.bak"), "kept\n") << name;
    EXPECT_EQ(Read("a.log"), before + "1\n2\n") << name;
  }
}

TEST_F(FileBackendTest, ADayThatBeginsTwiceIsOneForTheLog) {
  Put("a.log.bak", "before, and today's first line\n");
  Put("a.log", "since the clock was set back\n", std::chrono::hours(24));
  FileConfig config = BareFile("a.log");
  config.OneDay = true;
  TuneChannel("file", config);
  Say("file", "today");
  EXPECT_EQ(Read("a.log"), "since the clock was set back\ntoday\n");
  EXPECT_EQ(Read("a.log.bak"), "before, and today's first line\n");
}

TEST_F(FileBackendTest, WithADateInItsNameEachFileStaysAsItIs) {
  TuneChannel("file", BareFile("a-{date}.log", 10));
  std::string expected;
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(2100);
  for (int line = 0; std::chrono::steady_clock::now() < end; ++line) {
    expected += std::to_string(line) + '\n';
    Say("file", std::to_string(line));
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  std::string all;
  for (const std::string& name : Files()) all += Read(name);
  EXPECT_EQ(all, expected);
  EXPECT_GE(Files().size(), 3);
}

TEST_F(FileBackendTest, ReadsTheFileInUseWhateverTheDateIsNow) {
  FileBackend backend(folder_.Path());
  backend.SetConfig("log", BareFile("{date}.log"));
  WriteFile(folder_ / Files().at(0), "line\n");
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));
  std::string text;
  EXPECT_EQ(backend.ReadLog(0, text, 0), LOGGING_RC_NOERROR);
  EXPECT_EQ(text, "line\n");
}

TEST_F(FileBackendTest, AFailedRotationIsReportedAndLoggingGoesOn) {
  fs::create_directories(folder_ / "a.log.bak/full");
  TuneChannel("file", BareFile("a.log", 5));
  for (const char* text : {"too long", "on"}) Say("file", text);
  EXPECT_THAT(Panics(), HasSubstr("FileBackend: unable to remove " + folder_ / "a.log.bak. error"));
  EXPECT_THAT(Panics(), HasSubstr("FileBackend: unable to rename"));
  EXPECT_EQ(Read("a.log"), "on\n");

  // Without a limit on its size, it keeps what it has.
  FileConfig daily = BareFile("a.log");
  daily.OneDay = true;
  Put("a.log", "yesterday\n", std::chrono::hours(24));
  TuneChannel("file", daily);
  for (const char* text : {"1", "2"}) Say("file", text);
  EXPECT_EQ(Read("a.log"), "yesterday\n1\n2\n");
}

TEST_F(FileBackendTest, ASecondWriterLeavesTheLiveLogAloneAndTakesOverLater) {
  TuneChannel("first", BareFile("\u00E4.log"));
  Say("first", "kept");
  FileConfig truncating = BareFile("\u00E4.log");
  truncating.Append = false;
  EXPECT_EQ(TuneChannel("second", truncating), LOGGING_RC_NOERROR);
  Say("second", "dropped");
  EXPECT_EQ(Read("\u00E4.log"), "kept\n");
  EXPECT_THAT(Panics(), HasSubstr("FileIo(" + folder_ / "\u00E4.log): flock(LOCK_EX) failed: " +
                                  std::to_string(EWOULDBLOCK)));

  Logger().RemoveChannel("first");
  Say("second", "mine");
  EXPECT_EQ(Read("\u00E4.log"), "mine\n");
}

TEST_F(FileBackendTest, ADeletedLogIsBegunAnewAndWhatAnotherProcessBeganIsLeftAlone) {
  TuneChannel("file", BareFile("a.log", 100));
  Say("file", "lost");
  fs::remove(folder_ / "a.log");
  EXPECT_TRUE(Eventually([&] {
    Say("file", "anew");
    return fs::exists(folder_ / "a.log") && Read("a.log") == "anew\n";
  }));

  fs::remove(folder_ / "a.log");
  FileIo other;
  ASSERT_TRUE(other.Open(folder_ / "a.log", /*append=*/true));
  other.Write("theirs\n");
  for (int line = 0; line < 3; ++line) Say("file", std::string(200, 'x'));
  EXPECT_EQ(Read("a.log"), "theirs\n");

  other.Close();
  Say("file", "both");
  EXPECT_EQ(Read("a.log"), "theirs\nboth\n");
}

TEST_F(FileBackendTest, DevicesAndDescriptorsStayAndAllChannelsWriteThem) {
  // In a /dev of its own.
  const std::string commands = R"(cd )" + TestSupport::ShellQuote(folder_.Path()) +
                               R"( && mkdir dev && mount -t tmpfs -o mode=755 none dev &&
      ln -s /proc/self/fd dev/fd && ln -s /proc/self/fd/1 dev/stdout &&
      { mknod -m 666 dev/null c 1 3 || { touch dev/null && mount --bind /dev/null dev/null; }; } &&
      mount --rbind dev /dev || exit 77
      ")" + TestSupport::ProgramPath("logging_writer") +
                               R"(" twice /dev/stdout /dev/fd/1 /dev/null
      ls /dev; test -L /dev/stdout && test -L /dev/fd && test -c /dev/null && echo intact)";
  const std::string quoted = TestSupport::ShellQuote(commands);
  const std::string unshare = geteuid() == 0 ? "unshare -m" : "unshare -rm";
  const auto result = TestSupport::RunCommand(unshare + " sh -c " + quoted + " 2>/dev/null");
  if (result.status == 77 || result.output.empty()) GTEST_SKIP() << "needs a mount namespace";
  EXPECT_EQ(result.output,
            "/dev/stdout\n/dev/stdout\n/dev/fd/1\n/dev/fd/1\nfd\nnull\nstdout\nintact\n");
}

TEST_F(FileBackendTest, ALogBehindALinkIsRotatedWhereItLies) {
  fs::create_directory(folder_ / "disk");
  fs::create_symlink("disk/real.log", folder_ / "a.log");
  TuneChannel("file", BareFile("a.log", 5));
  for (const char* text : {"long line", "next"}) Say("file", text);
  EXPECT_EQ(Read("disk/real.log.bak"), "long line\n");
  EXPECT_EQ(Read("a.log"), "next\n");
  EXPECT_TRUE(fs::is_symlink(folder_ / "a.log"));
  EXPECT_EQ(Panics(), "");
}

TEST_F(FileBackendTest, TheOwnersOfALinkDecideWhetherItCounts) {
  if (geteuid() != 0) GTEST_SKIP() << "needs other users";
  const std::string root = "0", user = "65532", other = "65533";
  const struct {
    const char* Name;
    std::string Mode, Folder, Link, Target;  // Whose they are.
    bool FolderCounts, LogCounts;
  } cases[] = {
      {"a user's logs on a larger disk", "755", user, user, user, true, false},
      {"those of a group", "2775", user, user, user, true, false},
      {"linked by root", "755", user, root, user, true, false},
      {"on a disk that shows one owner for all", "777", user, user, user, true, false},
      {"a folder of the system that a group may write", "775", root, root, user, true, true},
      {"to a folder of root's", "755", user, user, root, false, false},
      {"by another member of the group", "2775", user, other, other, false, false},
      {"in one like /tmp", "1777", root, user, user, false, false},
  };
  int number = 0;
  for (const auto& [name, mode, folder, link, target, folder_counts, log_counts] : cases) {
    const std::string home = "home" + std::to_string(++number) + '/';
    ASSERT_EQ(
        Shell("mkdir -p disk " + home + " && cd " + home + " && echo old > ../disk/b.log && " +
              "ln -s ../disk logs && ln -s ../disk/b.log b.log && chown -h " + link +
              " * && chown " + target + " ../disk ../disk/* && chown " + folder + " . && chmod " +
              mode + " ."),
        0);
    const auto expect = [&](const std::string& log, const std::string& place, bool counts) {
      TuneChannel("file", BareFile(home + log));
      Say("file", name);
      EXPECT_THAT(Read(home + log), testing::EndsWith(name + std::string("\n"))) << name;
      EXPECT_EQ(fs::is_symlink(folder_ / (home + place)), counts) << name;
      EXPECT_EQ(Panics().find("Symlink found " + folder_ / (home + place)) == std::string::npos,
                counts)
          << name;
    };
    expect("logs/a.log", "logs", folder_counts);
    expect("b.log", "b.log", log_counts);
    EXPECT_EQ(fs::exists(folder_ / "disk/a.log"), folder_counts) << name;
    EXPECT_EQ(Read("disk/b.log") == "old\n", !log_counts) << name;
    Logger().RemoveChannel("file");
    fs::remove_all(folder_ / "disk");
  }
}

TEST_F(FileBackendTest, AUsersLinkBehindOursLeadsToNothingOfOurs) {
  if (geteuid() != 0) GTEST_SKIP() << "needs another user";
  ASSERT_EQ(Shell("mkdir his victim && ln -s ../victim his/logs && ln -s ../victim/a his/a.log && "
                  "chown -hR 65534 his && ln -s his/logs logs && ln -s his/a.log a.log"),
            0);
  for (const char* name : {"logs/a.log", "a.log"}) {
    TuneChannel("file", BareFile(name));
    Say("file", "line");
    EXPECT_EQ(Read(name), "line\n");
  }
  EXPECT_TRUE(fs::is_empty(folder_ / "victim"));
}

TEST_F(FileBackendTest, AUsersLinkToOurOutputIsOurOutput) {
  const std::string commands = "cd " + TestSupport::ShellQuote(folder_.Path()) + R"( && mkdir web &&
      ln -s /dev/stdout web/access.log && ln -s /dev/stderr web/error.log || exit
      test $(id -u) != 0 || chown -hR 65534 web; )" +
                               TestSupport::ShellQuote(TestSupport::ProgramPath("logging_writer")) +
                               " twice web/access.log web/error.log 2>&1; find web -type l | sort";
  EXPECT_EQ(TestSupport::RunCommand(commands).output,
            "web/access.log\nweb/access.log\nweb/error.log\nweb/error.log\n"
            "web/access.log\nweb/error.log\n");
}

TEST_F(FileBackendTest, WhatAnotherProcessHasOpenIsOnlyWrittenAndAnotherUsersOnlyIfItIsAPipe) {
  const uid_t own = geteuid();
  // Without this right, as in many containers, root can't open what another user's process has.
  const bool sees_others = own == 0 && prctl(PR_CAPBSET_READ, CAP_SYS_PTRACE) == 1;
  const struct {
    const char* Name;
    uid_t User;
    const char* Behind;
    bool Counts;
  } cases[] = {{"pipe", own, "", true},
               {"file", own, "out", true},
               {"deleted file", own, "gone", true},
               {"a user's pipe", 65532, "", true},
               {"a file that a user may read", 65532, "out", false}};
  for (const auto& [name, user, behind, counts] : cases) {
    if (user != own && !sees_others) continue;
    Put("out", "");
    Put("gone", "");
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    Platform::UniqueFd reader(ends[0]);
    Platform::UniqueFd opened(ends[1]);
    if (*behind) {
      opened = Platform::UniqueFd(open((folder_ / behind).c_str(), O_RDONLY));
      reader = Platform::UniqueFd(open((folder_ / behind).c_str(), O_RDONLY));
    }
    fs::remove(folder_ / "gone");
    const pid_t process = fork();
    if (process == 0) _exit(setuid(user) != 0 || raise(SIGSTOP) != 0);
    int status = 0;
    ASSERT_EQ(waitpid(process, &status, WUNTRACED), process);
    fs::create_symlink("/proc/" + std::to_string(process) + "/fd/" + std::to_string(opened.Get()),
                       folder_ / "a.log");
    opened.Reset();

    TuneChannel("file", BareFile("a.log", 5));
    for (const char* text : {"long line", "next"}) Say("file", text);
    Logger().RemoveChannel("file");
    kill(process, SIGKILL);
    waitpid(process, &status, 0);
    char text[100];
    fcntl(reader.Get(), F_SETFL, O_NONBLOCK);
    const ssize_t length = std::max<ssize_t>(read(reader.Get(), text, sizeof text), 0);
    EXPECT_EQ(std::string(text, length), counts ? "long line\nnext\n" : "") << name;
    EXPECT_THAT(Files(), testing::ElementsAre("a.log", "out")) << name;
    fs::remove(folder_ / "a.log");
  }
}

TEST_F(FileBackendTest, RootsLogsOnAShareThatIsOpenToAllMayHaveAnotherOwner) {
  if (geteuid() != 0) GTEST_SKIP() << "needs another user";
  constexpr uid_t kOther = 65534;
  ASSERT_EQ(Shell("chmod 1777 ."), 0);
  SharedFileConfig shared;
  shared.File = folder_ / "shared.log";
  FileFolderConfig hives;
  hives.Folder = folder_.Path();
  const FileConfig file = BareFile("file.log");
  const auto write = [&](const std::string& text) {
    for (const ChannelConfig* config :
         std::initializer_list<const ChannelConfig*>{&shared, &hives, &file}) {
      Tune(*config);
      Say("log#hive", text);
    }
    Stop();
  };
  setfsuid(kOther);  // Whose what we make is.
  for (const char* text : {"1", "2"}) write(text);
  // The host sees a file that is not its root's, and may refuse O_CREAT (fs.protected_regular).
  ASSERT_EQ(seteuid(kOther), 0);
  setfsuid(0);
  write("3");
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_THAT(Files(), testing::ElementsAre("file.log", "hive", "shared.log"));
  for (const std::string& name : Files()) EXPECT_EQ(Read(name), "1\n2\n3\n") << name;
}

TEST_F(FileBackendTest, ADaemonInTheBackgroundEmptiesAFullLogThatItCannotReachAnew) {
  if (geteuid() != 0) GTEST_SKIP() << "needs another user";
  // `cat` waits for the daemon.
  ASSERT_EQ(Shell("chmod 700 . && mkdir logs && cd logs && \"$WRITER\" background | cat"), 0);
  const std::string log = Read("logs/file.log");
  EXPECT_LT(log.size(), 1000);
  EXPECT_THAT(log, testing::EndsWith("last words\n"));
}

TEST_F(FileBackendTest, AnotherUsersFileInAFolderLikeTmpGetsNothing) {
  if (geteuid() != 0) GTEST_SKIP() << "needs another user";
  ASSERT_EQ(Shell("chmod 1777 . && touch a.log && chown 65534 a.log"), 0);
  TuneChannel("file", BareFile("a.log"));
  Say("file", "secret");
  EXPECT_EQ(Read("a.log"), "");
  EXPECT_THAT(Panics(), HasSubstr("a.log): open failed. Error " + std::to_string(EACCES)));
}

TEST_F(FileBackendTest, WhoSwapsLinksInHisFolderLeadsUsNowhereElse) {
  ASSERT_EQ(Shell("chmod 711 . && mkdir victim his && echo old > victim/hosts && "
                  "ln -s precious victim/link && { chown 65534 his || true; }"),
            0);
  const fs::path logs = folder_ / "his/logs";
  int round = 0;
  const TestSupport::OtherUser other([&] {
    std::error_code ignored;
    fs::create_directory(logs, ignored);
    fs::create_symlink("../../victim/hosts", logs / "hosts", ignored);
    fs::create_symlink("bait", logs / "link", ignored);
    usleep(50);
    fs::rename(logs, logs.string() + std::to_string(++round), ignored);
    fs::create_symlink("../victim", logs, ignored);
    usleep(50);
    unlink(logs.c_str());
  });
  if (!other) GTEST_SKIP() << "needs another user";
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
  while (std::chrono::steady_clock::now() < end) {
    for (const char* name : {"hosts", "link"}) {
      FileIo file;
      if (file.Open(logs / name, /*append=*/true)) file.Write("line\n");
    }
  }
  EXPECT_EQ(TestSupport::RunCommand("cd " + folder_ / "victim" + " && ls && cat hosts").output,
            "hosts\nlink\nold\n");
}

TEST_F(FileBackendTest, TheSystemsOwnLinksAreFollowed) {
  if (geteuid() != 0) GTEST_SKIP() << "needs a link of its own in /var";
  const std::string link = "/var/" + fs::path(folder_.Path()).filename().string();
  if (symlink(folder_.Path().c_str(), link.c_str()) != 0) GTEST_SKIP() << "/var is read-only";
  EXPECT_TRUE(FileIo().Open(link + "/a.log", /*append=*/true));
  EXPECT_TRUE(fs::is_symlink(link));
  EXPECT_TRUE(fs::exists(folder_ / "a.log"));
  fs::remove_all(link);
}

TEST_F(FileBackendTest, ANamedPipeInTheFilesPlaceCannotBlock) {
  ASSERT_EQ(mkfifo((folder_ / "a.log").c_str(), 0600), 0);
  TuneChannel("file", BareFile("a.log"));
  for (int i = 0; i < 100; ++i) Say("file", std::string(16000, 'x'));
  EXPECT_THAT(Panics(), HasSubstr("write() failed: " + std::to_string(EAGAIN)));
}

TEST_F(FileBackendTest, AShortWriteIsContinuedUntilItFails) {
  FileIo file;
  ASSERT_TRUE(file.Open(folder_ / "a.log", /*append=*/true));
  EXPECT_EQ(fcntl(file.GetHandle(), F_GETFD), FD_CLOEXEC);
  {
    const TestSupport::FullDisk full(1000);
    EXPECT_FALSE(file.Write(std::string(1001, 'x')));
  }
  file.Write("next\n");
  EXPECT_TRUE(Read("a.log").ends_with("x\nnext\n"));
  EXPECT_THAT(Panics(), HasSubstr("write() failed: " + std::to_string(EFBIG)));
}

TEST_F(FileBackendTest, NamesItsFilesAndReadsThemBack) {
  FileBackend backend(folder_.Path());
  WriteFile(folder_ / "trace.log", "1\n2\n3\n4\n5\n");
  ASSERT_EQ(backend.SetConfig("trace", FileConfig()), LOGGING_RC_NOERROR);
  std::string text;
  EXPECT_EQ(backend.GetProperty("log-file-1", text), LOGGING_RC_NOERROR);
  EXPECT_EQ(text, folder_ / "trace.log.bak");
  EXPECT_EQ(backend.GetProperty("log-file-2", text), LOGGING_RC_NO_SUCH_PROPERTY);
  EXPECT_EQ(backend.ReadLog(2, text, 0), LOGGING_RC_NOERROR);
  EXPECT_EQ(text, "3\n4\n5\n");
  EXPECT_EQ(backend.ReadLog(0, text, 0), LOGGING_RC_NOERROR);
  EXPECT_EQ(text, "1\n2\n3\n4\n5\n");
  EXPECT_EQ(backend.ReadLog(0, text, 2), LOGGING_RC_NO_ACCESS);
}

TEST_F(FileBackendTest, WithoutAppendOnlyTheFirstOpenEmptiesTheFile) {
  Put("a.log", "old\n");
  FileConfig config = BareFile("a.log");
  config.Append = false;
  TuneChannel("file", config);
  Say("file", "one");
  Logger().SetLevel("file", kInformation);
  TuneChannel("file", config);
  Say("file", "two");
  EXPECT_EQ(Read("a.log"), "one\ntwo\n");
}

}  // namespace
}  // namespace Logging::Testing
