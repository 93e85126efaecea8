#include "trelvik/bridge/runtime/runtime_log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <latch>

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

// Takes one line and never returns. A console that nobody reads would not do: the thread
// sanitizer's abort(), unlike the C library's, flushes standard output and would wait for it.
struct StuckTracer : _log_tracer_t {
  StuckTracer() : _log_tracer_t{} {
    AddRef = [](_log_tracer_t*) {};
    Release = [](_log_tracer_t*) { return 1; };
    Trace = [](_log_tracer_t* self, const char*, int, uint16_t, uint16_t, const char16_t*) {
      static_cast<StuckTracer*>(self)->stuck.count_down();
      for (;;) pause();
    };
  }

  std::latch stuck{1};
};

TEST(RuntimeLog, LinesThatAStuckLogHasNotTakenComeBeforeAFatalReport) {
  const auto die = [] {
    StuckTracer tracer;
    Logging::CustomConfig config;
    config.TracerIf = &tracer;
    Logging::TuneChannel("kiv", config);
    const Vornik::Runtime runtime;
    kiv_log(KIV_LOG_INFO, "first words");
    tracer.stuck.wait();
    kiv_log(KIV_LOG_INFO, "last words");
    kiv_fatal("the end");
  };
  EXPECT_DEATH(die(), "first words.*last words.*the end");
}

}  // namespace
