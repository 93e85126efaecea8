#include "trelvik/logging/manager/logging_manager.h"

#include <cstdlib>

#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/testing/fixtures.h"

namespace Logging::Testing {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

using LoggingManagerTest = LoggingTest;

TEST_F(LoggingManagerTest, OneCookieStartsAndEndsIt) {
  if (RanInOwnProcess()) return;
  Recorder panic;
  panic.References = 1;
  const _log_init_config_t record{.LogFolder = folder_.Path().c_str()};
  EXPECT_EQ(Logging_InitializeEx(nullptr, nullptr), 0U);
  const uint32_t cookie = Logging_InitializeEx(&record, &panic);
  EXPECT_EQ(Logging_InitializeEx(&record, nullptr), 0U);

  TuneChannel("lost", FileConfig("no/folder.log", true, kNoLimit, false));
  EXPECT_THAT(panic.Take(),
              ElementsAre("FileIo(" + folder_ / "no/folder.log): open failed. Error 2\n"));

  EXPECT_FALSE(Logging_Deinitialize(cookie + 1));
  EXPECT_TRUE(Logging_Deinitialize(cookie));
  EXPECT_FALSE(Logging_Deinitialize(cookie));
  EXPECT_THAT(Logger().GetChannels(), testing::IsEmpty());
  EXPECT_EQ(panic.References, 0);
}

TEST_F(LoggingManagerTest, EnvironmentCommandsRunBeforeAndAfterTheFiles) {
  if (RanInOwnProcess()) return;
  setenv("LOGGING_INIT_CMD", ";;bogus;tune early null;", 1);
  setenv("LOGGING_POST_INIT_CMD", "level late error", 1);
  TestSupport::WriteFile(folder_ / "a.config",
                         R"(<config><logging><channel id="late" type="null"/></logging></config>)");
  const Initialize logging(
      {.ConfigFolder = folder_.Path(), .XmlConfigType = InitConfig::kAllFiles});
  LogTrace("does not count as the first event");
  EXPECT_THAT(Logger().GetChannels(), ElementsAre("early"));

  Say("late", "the first event");
  EXPECT_EQ(Logger().GetUsageCount("late"), 0U);
  Logger().SetLevel("late", kDebug);
  Say("late", "the second event");
  EXPECT_EQ(Logger().GetUsageCount("late"), 1U);
  Logging_ReadConfiguration();
  EXPECT_FALSE(Logging_CheckLevel("late", kWarning));
}

TEST_F(LoggingManagerTest, WithoutFilesAllEnvironmentCommandsRunAtOnce) {
  if (RanInOwnProcess()) return;
  setenv("LOGGING_INIT_CMD", "tune early null", 1);
  setenv("LOGGING_POST_INIT_CMD", "default early", 1);
  const Initialize logging({});
  EXPECT_EQ(Logger().GetDefaultChannel(), "early");
}

// What the trace has received, up to and without a mark that takes the way of the panic copies.
Lines Drain(Recorder& trace) {
  LogTraceAsync("end");
  Lines all;
  for (Lines more; !(more = trace.Take(1)).empty();) {
    all.insert(all.end(), more.begin(), more.end());
    if (std::erase(all, "I00000000: end") > 0) return all;
  }
  ADD_FAILURE() << "the mark did not arrive";
  return all;
}

TEST_F(LoggingManagerTest, APanicIsCopiedToTheSelfTraceButNeverGoesRound) {
  if (RanInOwnProcess()) return;
  const Initialize logging({.Listener = true});
  Recorder trace;
  trace.Become("logging-trace", OF_SIGNATURE);
  // The copy ends up in the very channel that cannot be written.
  TuneChannel("panic", BareFile("no/panic.log"));
  Logger().LinkChannel("panic", "logging-trace");
  Drain(trace);

  Say("panic", "cannot be written");
  EXPECT_THAT(Drain(trace),
              ElementsAre(HasSubstr("C00000000: FileIo(" + folder_ / "no/panic.log): open")));
  EXPECT_THAT(Drain(trace), testing::IsEmpty());
}

TEST_F(LoggingManagerTest, NorDoesItGoRoundThroughTheThreadOfALogScope) {
  if (RanInOwnProcess()) return;
  const Initialize logging({.LogFolder = folder_ / "missing", .Listener = true});
  Recorder trace;
  trace.Become("logging-trace", OF_SIGNATURE);
  TuneChannel("scope", LogScopeConfig("t", kNoLimit, 1, LogScopeConfig::kPlain, /*one_day=*/false));
  Logger().LinkChannel("scope", "logging-trace");
  Logging_FlushBuffers();
  Drain(trace);  // Of the failures before the scope took the self-trace.

  Logging_FlushBuffers();
  EXPECT_THAT(Drain(trace), testing::IsEmpty());
}

}  // namespace
}  // namespace Logging::Testing
