#include "trelvik/logging/log.h"

#include <cerrno>
#include <stdexcept>

#include "trelvik/core/debug/trace.h"
#include "trelvik/logging/testing/fixtures.h"

namespace Logging::Testing {

// Outside the unnamed namespace, whose spelling in a signature is the compiler's own.
void Work(int level, bool fail) {
  Section section("out", level, LOG_TAG);
  section.Enter("step %d", 1);
  if (fail) throw std::runtime_error("failed");
}

namespace {

using testing::ElementsAre;
using testing::MatchesRegex;

using LogTest = LoggingTest;

TEST_F(LogTest, SectionsLogEntryAndExitOrNothing) {
  Recorder out;
  out.Become("out", OF_DUMPFUNCTION);
  Logger().SetLevel("out", kInformation);
  Work(kDebug, false);
  Work(kInformation, false);
  EXPECT_THROW(Work(kInformation, true), std::runtime_error);
  const std::string took = "took [0-9]+\\.[0-9]{3} seconds\\.";
  EXPECT_THAT(out.Take(),
              ElementsAre(">> Logging::Testing::Work ID=1 step 1",
                          MatchesRegex("<< Logging::Testing::Work ID=1 " + took),
                          ">> Logging::Testing::Work ID=2 step 1",
                          MatchesRegex("<< Logging::Testing::Work ID=2 exception!!! " + took)));
}

TEST_F(LogTest, TheCallerNoticesNoFailure) {
  TuneChannel("lost", BareFile("no/folder.log"));
  Recorder thrower;
  thrower.Become("thrower");
  thrower.OnEvent = [] { throw std::runtime_error("from a tracer"); };
  errno = EDOM;
  Say("lost", "text");
  Say("thrower", "text");
  EXPECT_EQ(errno, EDOM);
}

TEST_F(LogTest, ErrorsFieldsAndCoreEventsBecomeLines) {
  if (RanInOwnProcess()) return;
  const Initialize logging({});
  FileConfig file = BareFile("brief.log");
  file.Flags = OF_SIGNATURE;
  TuneChannel("brief", file);
  file = BareFile("full.log");
  file.Flags = OF_DUMPERROR;
  TuneChannel("full", file);
  Recorder custom;
  custom.Become("custom");
  Logging_SetDefaultChannel("brief");
  Logging_LinkChannel("re:full|custom", nullptr);

  using Type = Common::EventField::Type;
  const Common::EventField fields[] = {{"n", Type::Signed, {.Signed = -1}},
                                       {"x", Type::Real, {.Real = 0.5}},
                                       {"w", Type::WideText, {.WideText = u"\u00E4"}},
                                       {"t", Type::NarrowText, {.NarrowText = nullptr}},
                                       {"b", Type::Flag, {.Flag = false}}};
  Common::Event(nullptr, Common::EventLevel::Debug, 0x10002, 3, u"text", fields);
  LogError(kError, Common::Error(LINE_TAG, Common::ErrorCode{0x640001}, u"head")
                       .SetCause({LINE_TAG, Common::ErrorCode{0x40011}, u"the cause"}));
  Logging_LogBuffer(nullptr, kInformation, "100%s", 4);

  EXPECT_EQ(Read("brief.log"),
            "D00020003: text; n=\"-1\", x=\"0.5\", w=\"\u00E4\", t=\"\", b=\"0\"\n"
            "E00640001: head\nI00000000: 100%\n");
  EXPECT_THAT(Read("full.log"), testing::ContainsRegex("head.*\n\\|.*the cause"));
  EXPECT_THAT(custom.Take(), ElementsAre("5 fields", "an error", "100%"));
}

TEST_F(LogTest, WhatIsHandedOutOutlivesTheChannel) {
  TuneChannel("file", BareFile("a.log"));
  _log_channel_config* record = nullptr;
  ASSERT_EQ(Logging_GetChannelConfig("file", &record), LOGGING_RC_NOERROR);
  const Block<_log_channel_config> owned(record);
  Logger().RemoveChannel("file");
  EXPECT_EQ(static_cast<_log_file_channel_config&>(*owned).File, folder_ / "a.log");
  EXPECT_EQ(Logging_GetChannelConfig("file", &record), LOGGING_RC_CHANNEL_DOES_NOT_EXIST);
  EXPECT_EQ(record, nullptr);
  --owned->Size;
  EXPECT_EQ(Logging_TuneChannel("file", owned.get()), kResultBadRecord);

  char* name = nullptr;
  Logging_GetDefaultChannel(&name);
  EXPECT_STREQ(Block<char>(name).get(), "debugger");
}

}  // namespace
}  // namespace Logging::Testing
