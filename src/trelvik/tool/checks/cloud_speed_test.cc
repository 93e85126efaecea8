#include "trelvik/tool/checks/cloud_speed.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <stdexcept>
#include <vector>

#include "tests/support/temp_dir.h"
#include "trelvik/file/posix/posix_dir.h"
#include "trelvik/tool/console/tool_logging.h"

namespace Tool {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

constexpr int64_t kMiB = 1 << 20;
constexpr int64_t kGiB = 1 << 30;

// A storage that keeps nothing, and whose clock moves only as told.
struct Link {
  int64_t free = 100 * kGiB;
  std::chrono::milliseconds per_write{0};
  std::chrono::milliseconds per_flush{0};
  std::chrono::milliseconds per_read{0};
  std::chrono::milliseconds per_look{0};  // At the clock, as on a machine that stands still.
  bool reading_throws = false;

  std::chrono::steady_clock::time_point now;
  int64_t written = 0;
  int64_t read = 0;
  std::vector<int64_t> flushed_at_mib;
  std::vector<std::string> life;  // of the file
};

class FakeFile final : public rio_file {
 public:
  explicit FakeFile(Link& link) : link_(link) { link_.life.emplace_back("created"); }
  ~FakeFile() override { link_.life.emplace_back("closed"); }

  void Write(const void* /*buffer*/, size_t size, size_t& done) override {
    link_.now += link_.per_write;
    link_.written += static_cast<int64_t>(done = size);
  }
  void Flush() override {
    link_.now += link_.per_flush;
    link_.flushed_at_mib.push_back(link_.written / kMiB);
  }
  void Read(void* /*buffer*/, size_t size, size_t& done) override {
    if (link_.reading_throws) throw std::runtime_error("unforeseen");
    link_.now += link_.per_read;
    link_.read += static_cast<int64_t>(done = size);
  }
  int64_t Seek(int64_t position) override { return position; }
  int64_t SeekRel(int64_t /*delta*/) override { return 0; }
  int64_t SeekEnd(int64_t /*delta*/) override { return 0; }
  void Truncate(int64_t /*size*/) override {}

 private:
  Link& link_;
};

// An empty local folder answers all that is not overridden.
class FakeDir final : public posix_dir {
 public:
  FakeDir(const std::string& path, Link& link) : posix_dir(path), link_(link) {}

  void GetDriveSize(int64_t& total, int64_t& free, int64_t& available) override {
    total = free = available = link_.free;
  }
  std::unique_ptr<rio_file> Create(Common::StringView /*name*/, lock_mode /*locks*/,
                                   const file_access_internals* /*access*/) override {
    return std::make_unique<FakeFile>(link_);
  }
  void Remove(Common::StringView /*name*/) override { link_.life.emplace_back("deleted"); }

 private:
  rio_dir* DoOpenDir(entry_ref /*entry*/) override { return new FakeDir(Path(), link_); }

  Link& link_;
};

// Returns what the console shows.
std::string Measure(Link& link) {
  const TestSupport::TempDir folder;
  EXPECT_EQ(chdir(folder.Path().c_str()), 0);
  const ToolLogging logging(/*verbose=*/false);
  FakeDir root(folder.Path(), link);
  testing::internal::CaptureStdout();
  try {
    TestCloudSpeed(root, {}, [&] { return link.now += link.per_look; });
  } catch (const std::runtime_error&) {
    link.life.emplace_back("thrown");
  }
  return testing::internal::GetCapturedStdout();
}

TEST(CloudSpeed, WritesForOneMinuteAndReadsUntilTheEndOfTheSecond) {
  Link link{.per_write = 200ms, .per_read = 2s};
  const std::string console = Measure(link);
  EXPECT_THAT(link.flushed_at_mib, ElementsAre(128, 256, 300));
  EXPECT_EQ(link.read, 120 * kMiB);
  EXPECT_THAT(console, HasSubstr("File size: 300 MB\n"
                                 "Average write speed: 5 MB/s\n"
                                 "Average read speed: 2 MB/s\n"));
  EXPECT_THAT(link.life, ElementsAre("created", "closed", "deleted"));
}

TEST(CloudSpeed, WritingIncludesTheWaitUntilAllIsSafe) {
  Link link{.per_flush = 32s, .per_read = 1ms};
  EXPECT_THAT(Measure(link), HasSubstr("Average write speed: 4 MB/s\n"));
  EXPECT_THAT(link.flushed_at_mib, ElementsAre(128, 256));
  EXPECT_EQ(link.read, 256 * kMiB);
}

TEST(CloudSpeed, TakesNoMoreThanFourGiBAndGivesNoSpeedForNoTime) {
  Link link;
  EXPECT_THAT(Measure(link), Not(HasSubstr("Average")));
  EXPECT_EQ(link.written, 4 * kGiB);
  EXPECT_EQ(link.read, 4 * kGiB);
}

TEST(CloudSpeed, WritesAtLeastOnceHoweverSlowTheMachineIs) {
  Link link{.per_look = 61s};
  Measure(link);
  EXPECT_EQ(link.written, kMiB);
}

TEST(CloudSpeed, TakesHalfTheFreeSpaceInWholeMiB) {
  Link link{.free = 2 * kGiB + 7 * kMiB};
  Measure(link);
  EXPECT_EQ(link.written, kGiB + 3 * kMiB);
  EXPECT_EQ(link.read, link.written);
}

TEST(CloudSpeed, ClosesAndDeletesTheFileWhateverIsThrown) {
  Link link{.reading_throws = true};
  Measure(link);
  EXPECT_THAT(link.life, ElementsAre("created", "closed", "deleted", "thrown"));
}

TEST(FileSizeToString, CountsInPowersOf1024) {
  const std::pair<int64_t, const char*> cases[] = {
      {-5, "-5"},          {0, "0"},
      {1023, "1023"},      {1024, "1 kB"},
      {1536, "1.5 kB"},    {kMiB - 1, "1024 kB"},
      {kGiB, "1 GB"},      {1'000'000'000, "953.674 MB"},
      {INT64_MAX, "8 EB"},
  };
  for (const auto& [bytes, text] : cases) EXPECT_EQ(FileSizeToString(bytes), text);
}

}  // namespace
}  // namespace Tool
