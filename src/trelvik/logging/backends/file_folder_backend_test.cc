#include "trelvik/logging/backends/file_folder_backend.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/fsuid.h>
#include <unistd.h>

#include "trelvik/logging/testing/log_files.h"

namespace Logging::Testing {
namespace {

using std::chrono::hours;
using testing::ElementsAre;
using testing::HasSubstr;

class FileFolderTest : public LogFilesTest {
 protected:
  FileFolderTest() {
    config_.Folder = folder_.Path();
    config_.Prefix = "p_";
    config_.Extension = "log";
    config_.MaxAge = kNoLimit;
  }

  FileFolderConfig config_;
};

TEST_F(FileFolderTest, EachHiveHasItsFile) {
  Tune(config_);
  Say("log#one", "1");
  Say("log#two", "2");
  Say("log#one", "3");
  Write("no hive");
  EXPECT_THAT(Files(), ElementsAre("p_one.log", "p_two.log"));
  EXPECT_EQ(Read("p_one.log"), "1\n3\n");
}

TEST_F(FileFolderTest, AHiveCannotLeaveTheFolder) {
  ASSERT_EQ(Shell("mkdir inner"), 0);
  config_.Folder = folder_ / "inner";
  config_.Prefix.clear();
  Tune(config_);
  Say("log#../outside", "line");
  EXPECT_THAT(Files(), ElementsAre("inner"));
  EXPECT_THAT(Panics(), HasSubstr("invalid hive name ../outside"));
}

TEST_F(FileFolderTest, AFullFileStartsAfresh) {
  Put("p_full.log", "1234");
  Put("p_nearly.log", "123");
  config_.MaxSize = 4;
  Tune(config_);
  Say("log#full", "x");
  Say("log#nearly", "x");
  EXPECT_EQ(Read("p_full.log"), "x\n");
  EXPECT_EQ(Read("p_nearly.log"), "123x\n");
}

TEST_F(FileFolderTest, ALockedHiveFileLosesNoLineAndIsNotEmptied) {
  Put("p_hive.log", "1234");
  config_.MaxSize = 4;
  Tune(config_);
  const Platform::UniqueFd other(open((folder_ / "p_hive.log").c_str(), O_RDONLY));
  ASSERT_EQ(flock(other.Get(), LOCK_EX), 0);
  Say("log#hive", "5");
  EXPECT_EQ(Read("p_hive.log"), "12345\n");
  ASSERT_EQ(flock(other.Get(), LOCK_UN), 0);
  Say("log#hive", "6");
  EXPECT_EQ(Read("p_hive.log"), "6\n");
}

TEST_F(FileFolderTest, OneFileTakesEverythingAndOnlyTheFirstOpeningEmptiesIt) {
  Put("all.txt", "from an earlier run\n");
  config_.File = "all.txt";
  config_.MaxSize = 1;
  Tune(config_);
  Write("plain");
  Say("log#hive", "hived");
  EXPECT_EQ(Read("all.txt"), "plain\nhived\n");
  EXPECT_EQ(Get("active"), "1");
  EXPECT_EQ(Get("file"), folder_ / "all.txt");

  Tune(config_);
  Write("more");
  EXPECT_EQ(Read("all.txt"), "plain\nhived\nmore\n");

  ASSERT_EQ(Shell("rm all.txt"), 0);
  Write("back");
  EXPECT_EQ(Read("all.txt"), "back\n");
}

TEST_F(FileFolderTest, ADaemonThatHasBecomeAnotherUserKeepsTheOneFile) {
  if (geteuid() != 0) GTEST_SKIP() << "needs another user";
  config_.File = "all.txt";
  Tune(config_);
  Write("root");
  ASSERT_EQ(Shell("chmod 700 ."), 0);
  setfsuid(65534);
  Write("daemon");
  setfsuid(0);
  EXPECT_EQ(Read("all.txt"), "root\ndaemon\n");
}

TEST_F(FileFolderTest, RetentionDeletesTheAgedThenTheOldestOfTooMany) {
  // Neither the names nor the sizes are in the order of the ages.
  Put("p_a.log", "xx", hours(2));
  Put("p_b.log", "x", hours(5));
  Put("p_c.log", "xxxxx", hours(1));
  Put("p_d.log", "xxxx", hours(4));
  Put("p_e.log", "xxx", hours(3));
  Put("p_other.txt", "", hours(99));
  Put("other.log", "", hours(99));

  config_.MaxFiles = 3;
  Tune(config_);
  ASSERT_TRUE(Eventually([] { return Get("count") == "3"; }));
  EXPECT_THAT(Files(), ElementsAre("other.log", "p_a.log", "p_c.log", "p_e.log", "p_other.txt"));
  EXPECT_THAT(Get("activity"), testing::MatchesRegex("... ... .. ..:..:.. 2..."));

  Put("p_a.log", "");
  config_.MaxAge = 2;
  Tune(config_);
  ASSERT_TRUE(Eventually([] { return Get("count") == "2"; }));
  EXPECT_THAT(Files(), ElementsAre("other.log", "p_a.log", "p_c.log", "p_other.txt"));
}

TEST_F(FileFolderTest, WithoutPrefixAndExtensionNothingIsDeletedAndTheUsualAgeNeedsAPrefix) {
  Recorder trace;
  trace.Become("logging-trace");
  for (const char* name : {"a.db", "b.db", "c.db"}) Put(name, "", hours(200));
  FileFolderConfig config;
  config.Folder = folder_.Path();
  config.File = "app.log";
  config.MaxFiles = 1;
  config.MaxAge = 1;
  Tune(config);
  EXPECT_THAT(trace.Take(), testing::Contains(HasSubstr("nothing is removed")));
  EXPECT_EQ(Get("count"), "0");
  EXPECT_EQ(Files().size(), 4);

  config.Extension = "db";
  config.MaxFiles = 3;  // Shows when the scan is over.
  config.MaxAge = FileFolderConfig::kUsualAge;
  Tune(config);
  ASSERT_TRUE(Eventually([] { return Get("count") == "3"; }));
  EXPECT_EQ(Files().size(), 4);

  config.Prefix = "a";
  Tune(config);
  EXPECT_TRUE(Eventually([&] { return Files() == Lines{"app.log", "b.db", "c.db"}; }));
}

TEST_F(FileFolderTest, RetentionDoesNotFollowALinkInTheFoldersPlace) {
  if (geteuid() != 0) GTEST_SKIP() << "needs another user";
  ASSERT_EQ(Shell("mkdir victim && ln -s victim logs && chown -h 65534 logs"), 0);
  Put("victim/p_a.log", "precious", hours(99));
  config_.Folder = folder_ / "logs";
  config_.MaxAge = 1;
  Tune(config_);
  EXPECT_TRUE(Eventually([&] { return Panics().starts_with("Symlink found"); }));
  Stop();
  EXPECT_EQ(Read("victim/p_a.log"), "precious");
}

TEST_F(FileFolderTest, NeedsAFolderUnlessDisabled) {
  config_.Folder.clear();
  EXPECT_EQ(Tune(config_), LOGGING_RC_INVALID_PARAM);
  config_.Enabled = false;
  EXPECT_EQ(Tune(config_), LOGGING_RC_NOERROR);
  EXPECT_EQ(Set("maxFiles", "0"), LOGGING_RC_NOERROR);
  EXPECT_EQ(Get("maxFiles"), "0");
}

TEST_F(FileFolderTest, ARelativeFolderLiesInTheLogFolder) {
  FileFolderBackend backend(folder_.Path());
  config_.Folder = "inner";
  backend.SetConfig("log", config_);
  std::string text;
  backend.GetProperty("homeDir", text);
  EXPECT_EQ(text, folder_ / "inner/");
  backend.CreateSubchannel("log", "one", text);
  EXPECT_EQ(text, "log#one");
}

}  // namespace
}  // namespace Logging::Testing
