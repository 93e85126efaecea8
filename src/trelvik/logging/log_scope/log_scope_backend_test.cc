#include "trelvik/logging/log_scope/log_scope_backend.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <filesystem>
#include <future>
#include <thread>

#include "platform/open_file_lock.h"
#include "trelvik/logging/backends/file_io.h"
#include "trelvik/logging/testing/log_files.h"

namespace Logging::Testing {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using LogScopeTest = LogFilesTest;

constexpr auto kPlain = LogScopeConfig::kPlain;
constexpr auto kGzip = LogScopeConfig::kChunkedGzip;

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kSanitized = true;
#else
constexpr bool kSanitized = false;
#endif
constexpr char kCannotFork[] = "the sanitizer's own locks stay taken in the child";

TEST_F(LogScopeTest, WritesAndFlushesUnasked) {
  Tune(Scope(kGzip));
  Write("line");
  ASSERT_TRUE(Eventually([&] { return Shell("gunzip -t t.0.log.gz 2>/dev/null") == 0; }));
  EXPECT_EQ(Gunzip("t.0.log.gz"), "line\n");
}

TEST_F(LogScopeTest, AWaiterFindsItsLineInTheFileWhileOthersNeverPause) {
  Tune(Scope(kPlain));
  std::atomic<bool> done = false;
  std::thread chatter([&] {
    while (!done) Write("");
  });
  for (int round = 0; round < 10; ++round) {
    const std::string line = "mine " + std::to_string(round);
    if (round % 2 == 0) {
      WriteAndFlush(line);
    } else {
      Write(line);
      Logging_FlushBuffers();
    }
    EXPECT_NE(Read("t.0.log").find(line), std::string::npos) << line;
  }
  done = true;
  chatter.join();
}

TEST_F(LogScopeTest, ItsOwnThreadDoesNotWaitForItself) {
  LogScopeBackend backend(folder_.Path());
  std::atomic<int> rotations = 0;
  backend.SetEventCallback([&](_log_channel_event, void*, uint32_t) {
    Log(LOG_TAG, kCritical, Channel(kChannel), "from the writer");
    backend.FlushBuffers();
    ++rotations;
  });
  backend.SetConfig("own", LogScopeConfig("own", 1, 2, kPlain, /*one_day=*/false));
  Tune(Scope(kPlain));

  backend.AppendString("line\n");
  backend.FlushBuffers();
  EXPECT_EQ(rotations, 1);
}

TEST_F(LogScopeTest, QueuedTextGoesToTheFilesOfItsOwnConfiguration) {
  LogScopeConfig config = Scope(kPlain);
  Tune(config);
  Write("before");
  config.Prefix.clear();
  config.Compression = kGzip;
  Tune(config);
  Write("after");
  Stop();
  EXPECT_EQ(Read("t.0.log"), "before\n");
  EXPECT_EQ(Gunzip("log.0.log.gz"), "after\n");
}

TEST_F(LogScopeTest, ADeletedLogIsBegunAnewAndWhatAnotherProcessBeganIsLeftAlone) {
  for (const auto compression : {kPlain, kGzip}) {
    const std::string name = compression == kPlain ? "t.0.log" : "t.0.log.gz";
    const auto text = [&] { return compression == kPlain ? Read(name) : Gunzip(name); };
    Tune(Scope(compression, 1000));
    WriteAndFlush("lost");
    ASSERT_TRUE(std::filesystem::remove(folder_ / name));
    WriteAndFlush("anew");
    EXPECT_EQ(text(), "anew\n");

    ASSERT_TRUE(std::filesystem::remove(folder_ / name));
    {
      LogScopeBackend other(folder_.Path());
      LogScopeConfig config = Scope(compression);
      config.Prefix = "other";
      other.SetConfig("other", config);
      other.AppendString("theirs\n");
      other.FlushBuffers();
      std::filesystem::rename(folder_ / "other" + name.substr(1), folder_ / name);
      for (int line = 0; line < 3; ++line) WriteAndFlush(Noise(2000));
      EXPECT_EQ(text(), "theirs\n");
    }
    WriteAndFlush("both");
    EXPECT_THAT(text(), EndsWith("both\n"));
    Stop();
    Shell("rm t.*");
  }
}

TEST_F(LogScopeTest, AFullLogGrowsInAFolderThatSomebodyHasMovedAway) {
  LogScopeConfig text = Scope(kPlain, 50);
  LogScopeConfig chain = Scope(kGzip, 50);
  text.Folder = chain.Folder = folder_ / "logs";
  text.Flags = chain.Flags = 0;
  const FileConfig dated = BareFile("logs/{date}", 50);
  ASSERT_EQ(Shell("mkdir logs"), 0);
  TuneChannel("text", text);
  TuneChannel("chain", chain);
  TuneChannel("dated", dated);
  const auto write = [](const std::string& line) {
    for (const char* channel : {"text", "chain", "dated"}) {
      Logging_LogBuffer(channel, kCritical, line.data(), line.size());
    }
  };
  write("first");
  ASSERT_EQ(Shell("mv logs saved"), 0);
  std::this_thread::sleep_for(std::chrono::milliseconds(1100));  // For another date.
  for (const std::string& line : {Noise(100), std::string("last")}) write(line);
  for (const char* channel : {"text", "chain", "dated"}) Logger().RemoveChannel(channel);

  ASSERT_EQ(Shell("mv saved/* . && rmdir saved"), 0);
  EXPECT_EQ(Files().size(), 3);
  for (const std::string& name : Files()) {
    const std::string kept = name.ends_with(".gz") ? Gunzip(name) : Read(name);
    EXPECT_THAT(kept, AllOf(HasSubstr("first\n"), EndsWith("last\n"))) << name;
  }
}

TEST_F(LogScopeTest, ADaemonThatHasBecomeAnotherUserGoesOnInItsFullLogs) {
  if (geteuid() != 0) GTEST_SKIP() << "needs another user";
  // After a chroot, the paths lead nowhere. A sanitizer's search for leaks would want /proc there.
  for (const std::string daemon :
       {"chmod 755 . && \"$WRITER\" daemon true /", "chmod 750 . && \"$WRITER\" daemon true /",
        "chmod 755 . && ASAN_OPTIONS=detect_leaks=0 \"$WRITER\" daemon true ."}) {
    ASSERT_EQ(Shell(daemon), 0);
    const Lines files = Files();
    EXPECT_EQ(files.size(), 4) << daemon;
    for (const std::string& name : files) {
      const std::string text = name.ends_with(".gz") ? Gunzip(name) : Read(name);
      EXPECT_THAT(text, EndsWith(": last words\n")) << daemon << ' ' << name;
      EXPECT_LT(Read(name).size(), 1500) << daemon << ' ' << name;
    }
    ASSERT_EQ(Shell("rm *"), 0);
  }

  // What somebody has moved away, as logrotate does it, keeps what it has.
  const struct {
    const char* Mode;
    const char* Move;
  } moves[] = {{"755", "umask 77; for i in *; do mv $i old-$i; touch $i; done"},
               {"750", "umask 77; for i in *; do mv $i old-$i; touch $i; done"},
               {"750", "mkdir ../saved && mv * ../saved"},
               {"755", "mv ../logs ../saved"}};
  for (const auto& [mode, move] : moves) {
    ASSERT_EQ(Shell("chmod 755 . && mkdir -m " + std::string(mode) +
                    " logs && cd logs && \"$WRITER\" daemon '" + move + "' /"),
              0);
    ASSERT_EQ(Shell("find . -type f -size +0 -exec mv -t . {} + && rm -r */"), 0);
    EXPECT_EQ(Files().size(), 4) << mode << ' ' << move;
    for (const std::string& name : Files()) {
      const std::string text = name.ends_with(".gz") ? Gunzip(name) : Read(name);
      EXPECT_THAT(text, AllOf(HasSubstr(": first words\n"), EndsWith(": last words\n")))
          << mode << ' ' << move << ' ' << name;
    }
    ASSERT_EQ(Shell("rm *"), 0);
  }
}

TEST_F(LogScopeTest, TheEndOfTheProcessWritesWhatIsQueued) {
  ASSERT_EQ(Shell(R"("$WRITER" exit)"), 0);
  EXPECT_THAT(Gunzip("program.0.log.gz"), EndsWith("I00000000: last words\n"));
}

TEST_F(LogScopeTest, AWriterWhoWaitsForTheFilesCannotHaveThemInARotation) {
  constexpr int kLines = 50;
  for (const auto& [compression, name] :
       {std::pair{kPlain, "t.0.log"}, std::pair{kGzip, "t.0.log.gz"}}) {
    Tune(Scope(compression, /*max_size=*/1, /*max_files=*/1000));
    WriteAndFlush("1");
    std::atomic<bool> done = false;
    std::jthread waiter([&, path = folder_ / name] {
      const auto lock = compression == kPlain
                            ? [](int fd) { return flock(fd, LOCK_EX | LOCK_NB) == 0; }
                            : Platform::LockOpenFile;
      while (!done) {
        const Platform::UniqueFd file(open(path.c_str(), O_RDWR | O_CREAT, 0666));
        if (!lock(file.Get())) continue;
        while (!done && FileIo::StillNames(path, file.Get())) std::this_thread::yield();
      }
    });
    for (int line = 1; line < kLines; ++line) WriteAndFlush("1");
    done = true;
    waiter.join();
    Stop();
    EXPECT_EQ(Shell("test $(zcat -f t.* | wc -l) = " + std::to_string(kLines)), 0) << name;
    ASSERT_EQ(Shell("rm *"), 0);
  }
}

TEST_F(LogScopeTest, AForkedChildWaitsForNothingOfItsParent) {
  if (kSanitized) GTEST_SKIP() << kCannotFork;
  for (int round = 0; round < 6; ++round) {
    const std::string last = round % 2 == 0 ? "child" : "parent";
    ASSERT_EQ(Shell("\"$WRITER\" fork " + last), 0);
    for (const std::string& text : {Gunzip("gzip.0.log.gz"), Read("plain.0.log")}) {
      EXPECT_TRUE(text.ends_with("C00000000: " + last + '\n')) << last;
    }
    // Here both write at the same time.
    EXPECT_NE(Read("file.log").find("C00000000: child\n"), std::string::npos);
    ASSERT_EQ(Shell("rm *"), 0);
  }
}

TEST_F(LogScopeTest, WhatChildrenLogWhileTheirParentKeepsTheFilesStandsBesideThem) {
  if (kSanitized) GTEST_SKIP() << kCannotFork;
  constexpr int kLines = 20'000;  // Together more than a child keeps in memory.
  std::string expected;
  for (int line = 0; line < kLines; ++line) {
    expected += std::string(60, '.') + std::to_string(line) + '\n';
  }
  ASSERT_EQ(Shell("\"$WRITER\" children " + std::to_string(kLines)), 0);
  EXPECT_EQ(Gunzip("chain.0.log.gz"), "parent\nparent\n");
  for (const std::string scope : {"text", "chain", "rotated"}) {
    std::string text = Read(scope + ".forked.log");
    for (const std::string line : {"late\n", "flushed\n"}) {
      const size_t place = text.find(line);
      ASSERT_NE(place, std::string::npos) << scope << ' ' << line;
      text.erase(place, line.size());
    }
    EXPECT_TRUE(text == expected) << scope;
  }
}

TEST_F(LogScopeTest, ARunningParentFindsItsFilesFreeAndAKilledChildLosesNothingCritical) {
  if (kSanitized) GTEST_SKIP() << kCannotFork;
  ASSERT_EQ(Shell("\"$WRITER\" anew"), 0);
  EXPECT_THAT(Gunzip("gzip.0.log.gz"), testing::MatchesRegex("[^\n]*: parent\n"));
  EXPECT_THAT(Read("plain.0.log"), testing::MatchesRegex("[^\n]*: parent\n"));
  EXPECT_THAT(Read("file.log"), HasSubstr(": parent\n"));
  for (const char* name : {"gzip.forked.log", "plain.forked.log", "file.log"}) {
    EXPECT_THAT(Read(name), HasSubstr(": child\n")) << name;
  }
}

TEST_F(LogScopeTest, AChildThatOutlivesItsProgramLeavesTheFilesToTheNextOne) {
  if (kSanitized) GTEST_SKIP() << kCannotFork;
  // A child looks at a file once a second.
  ASSERT_EQ(Shell(R"("$WRITER" orphan; sleep 1.5; "$WRITER" everywhere restarted; touch stop)"), 0);
  EXPECT_THAT(Read("file.log"), HasSubstr(": restarted\n"));
  EXPECT_THAT(Read("plain.0.log"), HasSubstr(": restarted\n"));
  EXPECT_THAT(Gunzip("gzip.0.log.gz"), HasSubstr(": restarted\n"));
}

TEST_F(LogScopeTest, RefusesLimitsThatWouldWipeItsHistory) {
  EXPECT_EQ(Tune(Scope(kPlain, 0, 10)), LOGGING_RC_INVALID_PARAM);
  EXPECT_EQ(Tune(Scope(kPlain, 100, 0)), LOGGING_RC_INVALID_PARAM);
  ASSERT_EQ(Tune(Scope(kPlain, 100, 100)), LOGGING_RC_NOERROR);
  for (const char* property : {"maxSize", "maxFiles", "number-of-logs"}) {
    EXPECT_EQ(Set(property, "0"), LOGGING_RC_INVALID_PARAM) << property;
    EXPECT_EQ(Set(property, "0x100000000"), LOGGING_RC_INVALID_PARAM) << property;
    EXPECT_EQ(Get(property), "100");
  }

  // The old writer goes on with its own limits.
  EXPECT_EQ(Tune(Scope(kPlain, 1, 0)), LOGGING_RC_INVALID_PARAM);
  WriteAndFlush("line");
  EXPECT_EQ(Read("t.0.log"), "line\n");
}

TEST_F(LogScopeTest, WithoutAWriterItQueuesNothingAndLetsNobodyWait) {
  Tune(Scope(kPlain));
  ASSERT_EQ(Tune(Scope(kPlain, 0)), LOGGING_RC_INVALID_PARAM);
  WriteAndFlush("dropped");
  EXPECT_EQ(Get("queued"), "0");
  EXPECT_EQ(Get("log-file-0"), "error 13");
  EXPECT_EQ(Get("currentFile"), "");
}

TEST_F(LogScopeTest, AFileBehindALinkIsWrittenAndTheLinkMovesUp) {
  for (const auto compression : {kPlain, kGzip}) {
    const std::string suffix = compression == kPlain ? "" : ".gz";
    ASSERT_EQ(Shell("mkdir disk && ln -s disk/real t.0.log" + suffix), 0);
    Tune(Scope(compression, 1, 3));
    WriteAndFlush("first");
    WriteAndFlush("second");
    Stop();
    EXPECT_EQ(Shell("test -L t.2.log" + suffix + " && test $(ls disk) = real"), 0);
    EXPECT_EQ(Shell("test \"$(zcat -f t.2.* t.1.*)\" = \"$(printf 'first\\nsecond')\""), 0);
    Shell("rm -r *");
  }
  EXPECT_EQ(Panics(), "");
}

TEST_F(LogScopeTest, PropertiesShowTheFilesAndChangeTheLimits) {
  Tune(Scope(LogScopeConfig::kCompressRotated));
  EXPECT_THAT(Logger().GetPropertyName(kChannel, /*custom=*/false),
              ElementsAre("folder", "prefix", "extension", "maxSize", "maxFiles", "number-of-logs",
                          "compress", "oneday", "homeDir", "currentFile", "maxBuffer",
                          "numRelocations", "queued", "readLog"));
  EXPECT_EQ(Get("homeDir"), folder_ / "");
  EXPECT_EQ(Get("currentFile"), folder_ / "t.0.log");
  EXPECT_EQ(Get("log-file-3"), folder_ / "t.3.log.gz");
  EXPECT_EQ(Set("compress", "1"), LOGGING_RC_READ_ONLY);

  Set("maxSize", "1");
  Set("number-of-logs", "1");
  WriteAndFlush("line");
  EXPECT_THAT(Files(), ElementsAre("t.0.log"));
  EXPECT_EQ(Read("t.0.log"), "");
  EXPECT_EQ(Get("maxBuffer"), "5");
}

TEST_F(LogScopeTest, ASecondChannelCannotHaveTheSamePrefix) {
  Recorder trace;
  Tune(Scope(kPlain));
  trace.Become("logging-trace");
  TuneChannel("second", Scope(kPlain));
  EXPECT_THAT(trace.Take(), testing::Contains(HasSubstr("Using autogenerated prefix: second")));
  EXPECT_THAT(Files(), ElementsAre("second.0.log", "t.0.log"));
}

TEST_F(LogScopeTest, ReadsTheLastLinesOfCompressedFiles) {
  for (const auto compression : {kGzip, LogScopeConfig::kCompressRotated}) {
    ASSERT_EQ(Shell(R"(rm -f t.*; printf '1\n2\n\n4\n' | gzip > t.1.log.gz)"), 0);
    LogScopeBackend backend(folder_.Path());
    backend.SetConfig("t", Scope(compression));
    std::string text;
    const std::pair<int, const char*> cases[] = {
        {0, "1\n2\n\n4\n"}, {1, "4\n"}, {3, "2\n\n4\n"}, {4, "1\n2\n\n4\n"}, {9, "1\n2\n\n4\n"}};
    for (const auto& [lines, expected] : cases) {
      EXPECT_EQ(backend.ReadLog(lines, text, 1), LOGGING_RC_NOERROR);
      EXPECT_EQ(text, expected) << lines;
    }
    EXPECT_EQ(backend.ReadLog(0, text, 2), LOGGING_RC_NO_ACCESS);
    backend.StopChannel();
    EXPECT_EQ(backend.ReadLog(0, text, 1), kResultNoWriter);
  }
}

TEST_F(LogScopeTest, BehindAStalledDiskWhoeverLogsWaitsAndNothingIsLost) {
  // One thread writes for all log scopes; it stalls in the rotation of this one.
  std::promise<void> stalled;
  std::promise<void> go_on;
  LogScopeBackend slow(folder_.Path());
  slow.SetEventCallback([&](_log_channel_event, void*, uint32_t) {
    stalled.set_value();
    go_on.get_future().wait();
  });
  slow.SetConfig("slow", LogScopeConfig("slow", 1, 2, kPlain, /*one_day=*/false));
  Tune(Scope(kPlain));
  slow.AppendString("line\n");
  stalled.get_future().wait();

  constexpr size_t kLine = 8 << 10;
  constexpr size_t kRoom = TextQueue::kUrgentSize / kLine;
  std::atomic<size_t> written = 0;
  std::thread logger([&] {
    for (; written < 3 * kRoom; ++written) Write(std::string(kLine - 1, 'x'));
  });
  EXPECT_TRUE(Eventually([&] { return written >= kRoom - 1; }));
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  EXPECT_LE(written, kRoom);
  go_on.set_value();
  logger.join();
  EXPECT_LT(std::stoul(Get("numRelocations")), kRoom);  // Far less than one for each line.
  Stop();
  EXPECT_EQ(std::filesystem::file_size(folder_ / "t.0.log"), 3 * TextQueue::kUrgentSize);
}

}  // namespace
}  // namespace Logging::Testing
