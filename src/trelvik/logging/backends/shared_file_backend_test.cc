#include "trelvik/logging/backends/shared_file_backend.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/fsuid.h>

#include <filesystem>
#include <map>
#include <sstream>
#include <thread>

#include "trelvik/logging/backends/file_io.h"
#include "trelvik/logging/testing/log_files.h"

namespace Logging::Testing {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class SharedFileTest : public LogFilesTest {
 protected:
  SharedFileTest() { config_.File = folder_ / "shared.log"; }

  SharedFileConfig config_;
};

TEST_F(SharedFileTest, FourProcessesLoseNoLineAcrossARotation) {
  ASSERT_EQ(Shell(R"(for name in a b c d; do "$WRITER" shared $name 5000 100000 & done; wait)"), 0);

  ASSERT_THAT(Files(), ElementsAre("shared.log", "shared.log.bak"));
  std::istringstream text(Read("shared.log.bak") + Read("shared.log"));
  std::map<char, int> counts;
  for (std::string line; std::getline(text, line);) {
    ASSERT_EQ(line, line.substr(0, 1) + ' ' + std::to_string(counts[line[0]]++));
  }
  EXPECT_EQ(counts, (std::map<char, int>{{'a', 5000}, {'b', 5000}, {'c', 5000}, {'d', 5000}}));
}

TEST_F(SharedFileTest, NoWriterGetsAFileThatWasRotatedBeforeItHadTheLock) {
  const auto rotate_often = [&] {
    for (int round = 0; round < 2000; ++round) {
      FileIo file;
      ASSERT_TRUE(file.Open(config_.File, /*append=*/true, /*timeout=*/120'000));
      ASSERT_TRUE(file.IsInPlace());
      std::remove(config_.File.c_str());
    }
  };
  const std::jthread writers[] = {std::jthread(rotate_often), std::jthread(rotate_often),
                                  std::jthread(rotate_often)};
}

TEST_F(SharedFileTest, RotatesAfterTheLineThatPassesTheLimit) {
  config_.MaxSize = 8;
  Tune(config_);
  for (const char* line : {"one", "two", "3"}) Write(line);
  Write("four");
  EXPECT_EQ(Read("shared.log.bak"), "one\ntwo\n3\n");
  EXPECT_EQ(Read("shared.log"), "four\n");
}

TEST_F(SharedFileTest, BetweenTwoLinesItsDiskCanBeUnmounted) {
  FileFolderConfig folder;
  folder.Folder = folder_.Path();
  for (const ChannelConfig* config :
       {static_cast<ChannelConfig*>(&config_), static_cast<ChannelConfig*>(&folder)}) {
    Tune(*config);
    Say("log#hive", "line");
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
      std::error_code listing_itself;
      const std::string opened = std::filesystem::read_symlink(entry, listing_itself);
      EXPECT_FALSE(opened.starts_with(folder_.Path())) << opened;
    }
  }
  EXPECT_THAT(Files(), ElementsAre("hive", "shared.log"));
}

TEST_F(SharedFileTest, RotatesAFileOfAnotherDay) {
  Put("shared.log", "old\n", std::chrono::hours(48));
  config_.OneDay = true;
  Tune(config_);
  Write("first");
  EXPECT_EQ(Read("shared.log.bak"), "old\nfirst\n");
}

TEST_F(SharedFileTest, ADateInTheNameIsThatOfTheConfiguration) {
  config_.File = folder_ / "{date}.log";
  Tune(config_);
  Write("1");
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));
  Write("2");
  ASSERT_EQ(Files().size(), 1);
  EXPECT_EQ(Read(Files()[0]), "1\n2\n");
}

TEST_F(SharedFileTest, AReaderWhoKeepsTheFileLockedCostsOneWaitAndNoLine) {
  Put("shared.log", "old\n", std::chrono::hours(48));
  config_.OneDay = true;
  config_.Timeout = 1000;
  Tune(config_);
  const Platform::UniqueFd reader(open(config_.File.c_str(), O_RDONLY));
  ASSERT_EQ(flock(reader.Get(), LOCK_EX), 0);

  const auto start = std::chrono::steady_clock::now();
  for (const char* line : {"1", "2", "3", "4"}) Write(line);
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(2500));
  EXPECT_THAT(Files(), ElementsAre("shared.log")) << "rotated without the lock";
  EXPECT_EQ(Read("shared.log"), "old\n1\n2\n3\n4\n");
  EXPECT_THAT(Panics(), HasSubstr("flock(LOCK_EX) failed"));

  ASSERT_EQ(flock(reader.Get(), LOCK_UN), 0);
  std::filesystem::last_write_time(config_.File,
                                   std::chrono::file_clock::now() - std::chrono::hours(48));
  Write("5");
  EXPECT_EQ(Read("shared.log.bak"), "old\n1\n2\n3\n4\n5\n");
}

TEST_F(SharedFileTest, AFileThatCannotBeRenamedIsRemovedOrElseEmptied) {
  ASSERT_EQ(Shell("mkdir -p shared.log.bak/in-the-way"), 0);
  config_.MaxSize = 1;
  Tune(config_);
  Write("line");
  EXPECT_THAT(Files(), ElementsAre("shared.log.bak"));
  EXPECT_THAT(Panics(), HasSubstr("SharedFileBackend: unable to rename"));

  Put("shared.log", "old\n");
  ASSERT_EQ(Shell("chmod 666 shared.log && chmod 555 ."), 0);
  const uid_t own = setfsuid(65534);  // Root may write any folder.
  Write("line");
  setfsuid(own);
  EXPECT_EQ(Read("shared.log"), "");
  ASSERT_EQ(Shell("chmod 755 ."), 0);
}

TEST_F(SharedFileTest, NamesAndReadsBothGenerations) {
  Put("trace.log.bak", "older\n");
  SharedFileBackend backend(folder_.Path());
  backend.SetConfig("trace", SharedFileConfig());

  std::string text;
  EXPECT_EQ(backend.GetProperty("log-file-1", text), LOGGING_RC_NOERROR);
  EXPECT_EQ(text, folder_ / "trace.log.bak");
  EXPECT_EQ(backend.GetProperty("log-file-2", text), LOGGING_RC_NO_SUCH_PROPERTY);
  EXPECT_EQ(backend.ReadLog(0, text, 1), LOGGING_RC_NOERROR);
  EXPECT_EQ(text, "older\n");
  EXPECT_EQ(backend.ReadLog(0, text, 0), LOGGING_RC_NO_ACCESS);
}

}  // namespace
}  // namespace Logging::Testing
