#include <map>

#include "tests/support/full_disk.h"
#include "trelvik/logging/log_scope/gz_compressor.h"
#include "trelvik/logging/testing/log_files.h"

namespace Logging::Testing {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr auto kPlain = LogScopeConfig::kPlain;
constexpr auto kCompressRotated = LogScopeConfig::kCompressRotated;

class TxtWriterTest : public LogFilesTest {
 protected:
  using FileSet = std::map<int, std::string>;

  FileSet ReadSet() const {
    FileSet set;
    for (const std::string& name : Files()) set[std::stoi(name.substr(2))] = Read(name);
    return set;
  }

  void StopAndWait() const {
    Stop();
    GzCompressor::WaitFor(folder_ / "t.1.log.gz");
  }
};

TEST_F(TxtWriterTest, AFileEndsWithTheEventThatReachesTheLimit) {
  Tune(Scope(kPlain, 6));
  for (const char* line : {"too long alone", "a", "b", "cc", "dd", "ee", "f"}) Write(line);
  Stop();
  EXPECT_EQ(ReadSet(),
            (FileSet{{3, "too long alone\n"}, {2, "a\nb\ncc\n"}, {1, "dd\nee\n"}, {0, "f\n"}}));
}

TEST_F(TxtWriterTest, ClosesGapsAndDropsOnlyTheOldest) {
  const struct {
    uint32_t max_files;
    FileSet found, opened, rotated;
  } cases[] = {
      {1, {}, {{0, ""}}, {{0, ""}}},
      {2, {{1, "a"}, {2, "b"}}, {{0, ""}, {1, "a"}, {2, "b"}}, {{0, ""}, {1, "new\n"}}},
      {3, {{2, "a"}}, {{0, ""}, {1, "a"}}, {{0, ""}, {1, "new\n"}, {2, "a"}}},
      {3, {{1, "a"}, {2, "b"}}, {{0, ""}, {1, "a"}, {2, "b"}}, {{0, ""}, {1, "new\n"}, {2, "a"}}},
      {kNoLimit,
       {{3, "a"}, {70, "b"}},
       {{0, ""}, {1, "a"}, {2, "b"}},
       {{0, ""}, {1, "new\n"}, {2, "a"}, {3, "b"}}},
  };
  for (const auto& [max_files, found, opened, rotated] : cases) {
    SCOPED_TRACE(max_files);
    for (const auto& [number, text] : found) Put("t." + std::to_string(number) + ".log", text);
    Tune(Scope(kPlain, 1, max_files));
    EXPECT_EQ(ReadSet(), opened);
    Write("new");
    Stop();
    EXPECT_EQ(ReadSet(), rotated);
    Shell("rm t.*");
  }
  EXPECT_EQ(Panics(), "");
}

TEST_F(TxtWriterTest, WhatALargerSetOrAnotherCompressionHasLeftGoes) {
  const auto count_after = [&](int rotations, enum LogScopeConfig::Compression compression) {
    Tune(Scope(compression, 1, 3));
    for (int line = 0; line < rotations; ++line) WriteAndFlush("line");
    Stop();
    return Files().size();
  };
  for (int number = 0; number < 9; ++number) Put("t." + std::to_string(number) + ".log", "old");
  Put("t.other.log", "");
  EXPECT_EQ(count_after(1, kPlain), 4);
  EXPECT_EQ(count_after(1, LogScopeConfig::kChunkedGzip), 4);
  EXPECT_EQ(count_after(2, LogScopeConfig::kChunkedGzip), 4);
  EXPECT_THAT(Files(), ElementsAre("t.0.log.gz", "t.1.log.gz", "t.2.log.gz", "t.other.log"));
}

TEST_F(TxtWriterTest, AFileOfAnotherDayIsRotatedBeforeTheFirstLine) {
  Put("t.0.log", "old\n", std::chrono::hours(48));
  LogScopeConfig config = Scope(kPlain);
  config.OneDay = true;
  Tune(config);
  WriteAndFlush("new");
  EXPECT_EQ(ReadSet(), (FileSet{{1, "old\n"}, {0, "new\n"}}));
}

TEST_F(TxtWriterTest, RotationsThatOutrunTheCompressorKeepEachLineOnce) {
  constexpr int kFiles = 30;
  const auto line = [](int number) { return Noise(100'000 + number); };
  Tune(Scope(kCompressRotated, 1000, 100));
  for (int number = 1; number <= kFiles; ++number) WriteAndFlush(line(number));
  StopAndWait();

  EXPECT_EQ(Files().size(), kFiles + 1);
  for (int number = 1; number <= kFiles; ++number) {
    const std::string name = "t." + std::to_string(kFiles + 1 - number) + ".log.gz";
    EXPECT_TRUE(Gunzip(name) == line(number) + '\n') << name;
  }
}

TEST_F(TxtWriterTest, AFullDiskCostsNoOldLog) {
  // The first fails while it is compressed, the second only when its copy is closed.
  for (const size_t size : {200'000, 6000}) {
    const std::string old = Noise(size);
    Put("t.0.log", old);
    Tune(Scope(kCompressRotated, 5000, 3));
    {
      const TestSupport::FullDisk full(2000);
      for (int line = 0; line < 5; ++line) WriteAndFlush(Noise(1500));
      StopAndWait();
    }
    EXPECT_THAT(Files(), ElementsAre("t.0.log", "t.1.log.gz"));
    EXPECT_TRUE(Read("t.1.log.gz") == old);
    Shell("rm t.*");
  }
  EXPECT_THAT(Panics(), HasSubstr("GzCompressor: unable to compress"));
  EXPECT_THAT(Panics(), HasSubstr("TxtWriter: write error"));
}

TEST_F(TxtWriterTest, ShutdownFinishesTheCompressionsAndTakesNoMore) {
  if (RanInOwnProcess()) return;
  const std::string text = Noise(500'000);
  for (const std::string name : {"a", "b", "late"}) {
    Put(name, text);
    if (name == "late") ShutdownBackends();
    GzCompressor::Schedule(folder_ / name, folder_ / "copy");
  }
  ShutdownBackends();
  EXPECT_TRUE(Gunzip("a") == text && Gunzip("b") == text && Read("late") == text);
}

}  // namespace
}  // namespace Logging::Testing
