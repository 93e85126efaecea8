#include "trelvik/bridge/runtime/runtime_log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include "libkiv_io/bug.h"
#include "libkiv_io/log.h"
#include "tests/support/temp_dir.h"
#include "trelvik/bridge/runtime/runtime.h"
#include "trelvik/logging/initialize.h"

namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

std::string LogOfEveryLevel(uint32_t channel_level) {
  const TestSupport::TempDir folder;
  Logging::FileConfig config((folder / "kiv.log").c_str(), false, Logging::kNoLimit, false);
  config.Level = channel_level;
  Logging::TuneChannel("kiv", config);
  {
    const Vornik::Runtime runtime;
    for (int i = 0; i < 2000; ++i) kiv_log(KIV_LOG_ERROR, "filler");
    for (int level = 0; level <= KIV_LOG_TRACE; ++level) kiv_log(level, "level %d 100%%s", level);
  }
  return TestSupport::ReadFile(folder / "kiv.log");
}

TEST(RuntimeLog, EveryLineArrivesAtItsLevelBeforeTheRuntimeHasStopped) {
  const std::string log = LogOfEveryLevel(Logging::kDebug);
  for (const char* line : {"E0+: level 0 100%s", "W0+: level 1", "I0+: level 2", "D0+: level 4"}) {
    EXPECT_THAT(log, ContainsRegex(line));
  }
  EXPECT_THAT(log, Not(HasSubstr("level 5")));

  setenv("TOLV_TRACE_LEVEL", "8", 1);
  EXPECT_THAT(LogOfEveryLevel(Logging::kDebug), HasSubstr("level 8"));
  unsetenv("TOLV_TRACE_LEVEL");
}

TEST(RuntimeLog, LinesThatAStuckLogHasNotTakenComeBeforeAFatalReport) {
  const auto die = [] {
    // Nobody reads this pipe, so the console channel soon blocks on it.
    int ends[2];
    if (pipe(ends) != 0 || dup2(ends[1], STDOUT_FILENO) == -1) return;
    Logging::TuneChannel("kiv", Logging::ConsoleConfig());
    const Vornik::Runtime runtime;
    for (int i = 0; i < 100; ++i) kiv_log(KIV_LOG_INFO, "%1000d", i);
    kiv_log(KIV_LOG_INFO, "last words");
    kiv_fatal("the end");
  };
  EXPECT_DEATH(die(), "last words.*the end");
}

}  // namespace
