#include <fcntl.h>
#include <zlib.h>

#include <csignal>
#include <system_error>

#include "platform/open_file_lock.h"
#include "platform/unique_fd.h"
#include "tests/support/command.h"
#include "tests/support/full_disk.h"
#include "trelvik/logging/log_scope/gz_integrity.h"
#include "trelvik/logging/log_scope/log_scope_backend.h"
#include "trelvik/logging/testing/log_files.h"

namespace Logging::Testing {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

constexpr auto kGzip = LogScopeConfig::kChunkedGzip;
constexpr char kFile[] = "t.0.log.gz";
constexpr size_t kTrailerSize = 8;

std::string Restored(const std::string& text) {
  return "\n------ begin of restored log ------\n" + text + "\n------ end of restored log ------\n";
}

std::string Cut(const std::string& member, size_t bytes = kTrailerSize) {
  return member.substr(0, member.size() - bytes);
}

std::string WithBadChecksum(std::string member) {
  member[member.size() - kTrailerSize] ^= 1;
  return member;
}

// Stored and not compressed, so the text stands in the member as it is.
std::string Member(const std::string& text) {
  const TestSupport::TempDir folder;
  gzFile file = gzopen((folder / "member").c_str(), "w0");
  gzwrite(file, text.data(), text.size());
  gzclose(file);
  std::string member = TestSupport::ReadFile(folder / "member");
  member[8] = 0;  // No hint at the level.
  return member;
}

class GzWriterTest : public LogFilesTest {
 protected:
  // All text of the file after one more run.
  std::string GoOn() {
    Tune(Scope(kGzip));
    Write("new");
    Stop();
    return Gunzip(kFile);
  }

  Platform::UniqueFd Open(int flags) const {
    return Platform::UniqueFd(open((folder_ / kFile).c_str(), flags));
  }
};

TEST_F(GzWriterTest, RepairsTheEndOfTheChain) {
  const std::string sound = Member("sound\n");
  const std::string huge = Noise(135'000);
  const std::string decoys = "a" + Member("inner\n") + "b" + Cut(Member("cut\n"));
  // Puts the header of its member astride the start of the last 128 KiB.
  const std::string astride = Noise(131'072 + 4 - (Member(Noise(131'000)).size() - 131'000));
  const struct {
    const char* name;
    std::string file, text;
  } cases[] = {
      {"sound", sound + sound, "sound\nsound\n"},
      {"too small", sound.substr(0, 18), ""},
      {"no gzip at all", Noise(300'000), ""},
      {"an empty member", sound + Member(""), "sound\n"},
      {"a header alone", sound + sound.substr(0, 10), "sound\n"},
      {"no trailer", sound + Cut(Member("cut\n")), "sound\n" + Restored("cut\n")},
      {"cut in the text", sound + Cut(Member("cut\n"), 10), "sound\n" + Restored("cu")},
      {"the only member cut", Cut(Member("cut short\n")), Restored("cut short\n")},
      {"two cut", sound + Cut(Member("a\n")) + Cut(Member("b\n")), "sound\n" + Restored("a\nb\n")},
      {"corrupt", sound + WithBadChecksum(Member("bad\n")), "sound\n"},
      {"zeros behind", sound + sound + std::string(200'000, '\0'), "sound\n" + Restored("sound\n")},
      {"huge and sound", sound + Member(huge), "sound\n" + huge},
      {"huge and cut", sound + Cut(Member(huge)), "sound\n" + Restored(huge)},
      {"cut behind huge", Member(huge) + Cut(Member("cut\n")), huge + Restored("cut\n")},
      {"header astride", Member(astride), astride},
      {"headers in the text", sound + Member(decoys), "sound\n" + decoys},
  };
  for (const auto& [name, file, text] : cases) {
    Put(kFile, file);
    const std::string found = GoOn();
    EXPECT_TRUE(found == text + "new\n") << name << ": " << found.substr(0, 200);
  }
  EXPECT_EQ(Panics(), "");
}

TEST_F(GzWriterTest, GoesOnAfterTheProcessWasKilled) {
  const std::string huge = Noise(135'000);
  const std::string unflushed = Noise(60'000);
  for (const std::string& before : {std::string(), huge + '\n'}) {
    // Again in the rare case that the periodic flush was quicker than the kill.
    ASSERT_TRUE(Eventually([&] {
      Put(kFile, "");
      Tune(Scope(kGzip));
      if (!before.empty()) WriteAndFlush(huge);
      Stop();
      EXPECT_EQ(Shell(R"("$WRITER" crash )" + TestSupport::ShellQuote(unflushed)), 128 + SIGKILL);
      return Shell("gunzip -t t.0.log.gz 2>/dev/null") != 0;
    }));

    const std::string text = GoOn();
    const size_t frame = (before + "flushed\n" + Restored("") + "new\n").size();
    ASSERT_GT(text.size(), frame + 1000);
    const std::string rescued = (unflushed + '\n').substr(0, text.size() - frame);
    EXPECT_TRUE(text == before + "flushed\n" + Restored(rescued) + "new\n");
  }
}

TEST_F(GzWriterTest, RestoredTextStandsInTheFileBeforeTheNextCrash) {
  Put(kFile, Member("sound\n") + Cut(Member("cut\n")));
  Tune(Scope(kGzip));
  EXPECT_EQ(Gunzip(kFile), "sound\n" + Restored("cut\n"));
}

TEST_F(GzWriterTest, AReadErrorIsNotTakenForDamage) {
  Put(kFile, Member("sound\n"));
  LogScopeBackend backend(folder_.Path());
  EXPECT_THROW(FindLastValidChunk(Open(O_WRONLY).Get(), Read(kFile).size(), backend),
               std::system_error);
}

TEST_F(GzWriterTest, ExplainsItsCheckOnRequest) {
  Put(kFile, Member("sound\n") + Member(""));
  LogScopeConfig config = Scope(kGzip);
  config.Flags = OF_DEBUG;
  Tune(config);
  Stop();
  EXPECT_EQ(Gunzip(kFile),
            "sound\n"
            "@@ size of file 00000034\n"
            "@@ verifying chunks in last 00000034 bytes\n"
            "@@ analyzing chunk at 0000001D\n"
            "@@ InflateLastChunk returned 0\n"
            "@@ drop empty chunk\n"
            "@@ analyzing chunk at 00000000\n"
            "@@ InflateLastChunk returned 6\n"
            "@@ chunk is valid\n"
            "@@ truncate file to size 0000001D\n");
}

TEST_F(GzWriterTest, TheLockOutlastsMembersAndReaders) {
  Tune(Scope(kGzip));
  WriteAndFlush("one");
  Read(kFile);
  EXPECT_FALSE(Platform::LockOpenFile(Open(O_RDWR).Get()));
  Stop();
  EXPECT_TRUE(Platform::LockOpenFile(Open(O_RDWR).Get()));
}

TEST_F(GzWriterTest, LeavesALockedFileAloneAndTakesItOverLater) {
  const std::string theirs = Member("sound\n") + Cut(Member("open\n"));
  Put(kFile, theirs);
  Platform::UniqueFd other = Open(O_RDWR);
  ASSERT_TRUE(Platform::LockOpenFile(other.Get()));
  Tune(Scope(kGzip));
  WriteAndFlush("lost");
  EXPECT_EQ(Read(kFile), theirs);
  EXPECT_THAT(Panics(), HasSubstr("gzWriter(t.0.log.gz): flock() failed"));

  other.Reset();
  Stop();
  EXPECT_EQ(Gunzip(kFile), "sound\n" + Restored("open\n"));
}

TEST_F(GzWriterTest, RotatesBetweenMembersOfWholeEvents) {
  const std::string line = Noise(9999);
  Tune(Scope(kGzip, 1, 100));
  std::string written;
  for (int count = 0; count < 20; ++count) {
    Write(line);
    written += line + '\n';
  }
  Stop();

  std::string found;
  for (size_t number = Files().size(); number-- > 0;) {
    const std::string text = Gunzip("t." + std::to_string(number) + ".log.gz");
    EXPECT_EQ(text.size() % 10'000, 0);
    EXPECT_LE(text.size(), 70'000);
    found += text;
  }
  EXPECT_TRUE(found == written);
}

TEST_F(GzWriterTest, RotatesAFileOfAnotherDayAfterItsFirstMember) {
  Put(kFile, Member("old\n"), std::chrono::hours(48));
  LogScopeConfig config = Scope(kGzip);
  config.OneDay = true;
  Tune(config);
  Logging_FlushBuffers();
  EXPECT_THAT(Files(), ElementsAre(kFile));
  WriteAndFlush("first");
  Write("second");
  Stop();
  EXPECT_EQ(Gunzip("t.1.log.gz"), "old\nfirst\n");
  EXPECT_EQ(Gunzip(kFile), "second\n");
}

TEST_F(GzWriterTest, EmptyingTheFileInPlaceCostsAtMostTheOpenMember) {
  const struct {
    const char* name;
    std::string open_member, left;
    bool is_kept;
  } cases[] = {{"nothing of the member was written", "pending", "", true},
               {"the rest of it follows", Noise(60'000), "", false},
               {"emptied by echo", Noise(60'000), "\n", false}};
  for (const std::string& before : {std::string(), Noise(30'000)}) {
    for (const auto& [name, open_member, left, is_kept] : cases) {
      SCOPED_TRACE(name);
      Tune(Scope(kGzip));
      if (!before.empty()) WriteAndFlush(before);
      const uintmax_t size = Read(kFile).size();
      Logging_LogBuffer(kChannel, kInformation, open_member.data(), open_member.size());
      if (!is_kept) {
        ASSERT_TRUE(Eventually([&] { return Read(kFile).size() > size; }));
      }
      Shell("printf '" + left + "' > t.0.log.gz");
      WriteAndFlush("after");
      WriteAndFlush("more");
      const std::string text = Gunzip(kFile);
      EXPECT_TRUE(text == (is_kept ? "pending\nafter\nmore\n" : "more\n")) << text.substr(0, 99);
      Stop();
      Shell("rm t.*");
    }
  }
}

TEST_F(GzWriterTest, AFullDiskLeavesTheChainReadableAndCostsNoLineOfTheOpenMember) {
  Tune(Scope(kGzip));
  WriteAndFlush("before");
  {
    const TestSupport::FullDisk full(2000);
    WriteAndFlush(Noise(5000));     // Fails when the member is ended.
    WriteAndFlush(Noise(200'000));  // Fails on the way.
    WriteAndFlush("dropped");
  }
  WriteAndFlush("after");
  EXPECT_TRUE(Gunzip(kFile) == "before\n" + Noise(5000) + '\n' + Noise(200'000) + "\nafter\n");
  EXPECT_THAT(Panics(), HasSubstr("gzclose failed"));
  EXPECT_THAT(Panics(), HasSubstr("gzwrite failed"));
}

}  // namespace
}  // namespace Logging::Testing
