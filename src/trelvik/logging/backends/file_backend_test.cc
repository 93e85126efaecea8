#include "trelvik/logging/backends/file_backend.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <filesystem>
#include <thread>

#include "tests/support/command.h"
#include "tests/support/full_disk.h"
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

TEST_F(FileBackendTest, LinksThatOnlyWeCanHavePutThereAreFollowed) {
  for (const char* folder : {"disk", "home"}) fs::create_directory(folder_ / folder);
  fs::create_symlink("../disk", folder_ / "home/logs");
  fs::create_symlink("disk/real.log", folder_ / "a.log");
  TuneChannel("folder", BareFile("home/logs/b.log"));
  TuneChannel("file", BareFile("a.log", 5));
  for (const char* text : {"long line", "next"}) {
    Say("folder", text);
    Say("file", text);
  }
  EXPECT_EQ(Read("disk/b.log"), "long line\nnext\n");
  EXPECT_EQ(Read("disk/real.log.bak"), "long line\n");
  EXPECT_EQ(Read("a.log"), "next\n");
  EXPECT_TRUE(fs::is_symlink(folder_ / "a.log") && fs::is_symlink(folder_ / "home/logs"));
  EXPECT_EQ(Panics(), "");
}

TEST_F(FileBackendTest, WhoSwapsTheFolderForALinkHasNoOtherFileRemoved) {
  ASSERT_EQ(Shell("chmod 777 . && mkdir -m 777 victim && ln -s precious victim/hosts"), 0);
  std::jthread stranger([&](const std::stop_token& stop) {
    const fs::path folder = folder_ / "a";
    std::error_code ignored;
    for (int round = 0; !stop.stop_requested(); ++round) {
      fs::create_directory(folder, ignored);
      fs::permissions(folder, fs::perms::all, ignored);
      fs::create_symlink("bait", folder / "hosts", ignored);
      std::this_thread::sleep_for(std::chrono::microseconds(50));
      fs::rename(folder, folder_ / std::to_string(round), ignored);
      fs::create_symlink("victim", folder, ignored);
      std::this_thread::sleep_for(std::chrono::microseconds(50));
      unlink(folder.c_str());
    }
  });
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(2);
  while (std::chrono::steady_clock::now() < end && fs::is_symlink(folder_ / "victim/hosts")) {
    FileIo().Open(folder_ / "a/hosts", /*append=*/true);
  }
  EXPECT_TRUE(fs::is_symlink(folder_ / "victim/hosts"));
  EXPECT_FALSE(fs::exists(folder_ / "victim/precious"));
}

TEST_F(FileBackendTest, SymbolicLinksOfStrangersAreReplacedNotFollowed) {
  fs::permissions(folder_.Path(), fs::perms::all);
  fs::create_directory(folder_ / "victim");
  WriteFile(folder_ / "victim/a.log", "precious");
  fs::create_symlink(folder_ / "victim/a.log", folder_ / "a.log");
  fs::create_symlink(folder_ / "victim", folder_ / "logs");
  for (const char* name : {"a.log", "logs/a.log"}) {
    TuneChannel("file", BareFile(name));
    Say("file", "line");
    EXPECT_EQ(Read(name), "line\n");
  }
  EXPECT_EQ(Read("victim/a.log"), "precious");
  EXPECT_EQ(fs::symlink_status(folder_ / "logs").permissions(), fs::perms::owner_all);
  EXPECT_THAT(Panics(), HasSubstr("Symlink found " + folder_ / "logs"));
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
