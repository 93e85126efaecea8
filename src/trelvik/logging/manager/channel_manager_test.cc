#include <algorithm>
#include <thread>

#include "trelvik/logging/events/self_trace.h"
#include "trelvik/logging/host/threads.h"
#include "trelvik/logging/testing/fixtures.h"

namespace Logging::Testing {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ChannelManagerTest : public LoggingTest {
 protected:
  // Each of these channels writes its own name into `reached_`.
  void Create(const Lines& names) {
    for (const std::string& name : names) {
      CustomConfig config;
      config.Flags = 0;
      config.MsgPrefix = name;
      config.TracerIf = &reached_;
      ASSERT_EQ(Logger().TuneChannel(name, config), LOGGING_RC_NOERROR);
    }
  }

  Lines ReachedFrom(const char* channel) {
    Say(channel, "");
    return reached_.Take();
  }

  void TearDown() override {
    Logger().RemoveChannel("re:.*");
    EXPECT_EQ(reached_.References, 0);
  }

  Recorder reached_;
};

TEST_F(ChannelManagerTest, PredefinedChannelsComeOnDemandAndTheDefaultFallsBack) {
  Say("stranger", "dropped");
  Say(nullptr, "creates the default channel");
  EXPECT_THAT(Logger().GetChannels(), ElementsAre("debugger"));
  EXPECT_EQ(Logger().GetAccessMap().at("stranger"), 1U);
  EXPECT_EQ(Logger().LinkChannel("null", "panic"), LOGGING_RC_NOERROR);

  Create({"x"});
  EXPECT_EQ(Logger().SetDefaultChannel("y"), LOGGING_RC_CHANNEL_DOES_NOT_EXIST);
  ASSERT_EQ(Logger().SetDefaultChannel("x"), LOGGING_RC_NOERROR);
  for (const char* name : {"", "#hive", "x#hive"}) EXPECT_THAT(ReachedFrom(name), ElementsAre("x"));
  EXPECT_THAT(ReachedFrom(ChannelName::Reserved()), IsEmpty());

  ASSERT_EQ(Logger().SetDefaultChannel("panic"), LOGGING_RC_NOERROR);
  Logger().RemoveChannel("panic");
  EXPECT_EQ(Logger().GetDefaultChannel(), "panic");
  Logger().SetDefaultChannel("x");
  Logger().RemoveChannel(nullptr);
  EXPECT_EQ(Logger().GetDefaultChannel(), "debugger");
}

TEST_F(ChannelManagerTest, RefusalsHaveTheirCodeAndTheirTrace) {
  Recorder trace;
  trace.Become("logging-trace");
  const auto expect = [&](LoggingResult result, uint32_t code, const char* last_trace) {
    EXPECT_EQ(result, code) << last_trace;
    const Lines lines = trace.Take();
    EXPECT_EQ(lines.empty() ? "" : lines.back(), last_trace);
  };
  LoggingManager& logger = Logger();
  expect(logger.TuneChannel("re:.*", NullConfig()), 2, "TuneChannel: invalid param");
  expect(logger.TuneChannel("a#b", NullConfig()), 2, "TuneChannel: invalid channel name - a#b");
  expect(logger.TuneChannel("panic", LogScopeConfig()), 2,
         "TuneChannel: not allowed type(7) for panic channel");
  expect(logger.TuneChannel("a", CustomConfig()), 2,
         "CreateChannel: SetConfig for channel a. status=2h");
  expect(logger.RemoveChannel("a"), 6, "RemoveChannel: channel does not exist a");
  expect(logger.SetLevel(ChannelName::Reserved(), 1), 2, "SetLevel: invalid param");
  expect(logger.SetDefaultChannel(""), 2, "SetDefaultChannel: invalid param");
  expect(logger.LinkChannel("a", "null"), 6, "LinkChannel: no such channel (from) a");
  expect(logger.RedirectChannel("null", "a"), 6, "RedirectChannel: no such channel (to) a");
  expect(logger.SetProperty("null", "p", nullptr), 8,
         "SetProp: channel=null p=<clear>. Failed rc=8");
}

TEST_F(ChannelManagerTest, LinksReachEachChannelOnceAndLoopsAreRefused) {
  Create({"A", "B", "C", "D", "E"});
  for (const auto& [from, to] : {std::pair{"B", "A"}, {"C", "A"}, {"D", "B"}, {"D", "C"}}) {
    ASSERT_EQ(Logger().LinkChannel(from, to), LOGGING_RC_NOERROR);
  }
  EXPECT_EQ(Logger().LinkChannel("B", "A"), LOGGING_RC_CHANNEL_DOES_NOT_EXIST);
  EXPECT_EQ(Logger().LinkChannel("B", "D"), LOGGING_RC_ENDLESS_LOOP);
  EXPECT_EQ(Logger().LinkChannel("E", "A"), LOGGING_RC_ENDLESS_LOOP) << "A reaches D twice";
  EXPECT_THAT(ReachedFrom("A"), ElementsAre("A", "B", "D", "C"));
  EXPECT_THAT(ReachedFrom("re:[B-E]"), ElementsAre("B", "D", "C", "E"));

  ASSERT_EQ(Logger().SetLevel("re:[AB]", kWarning), LOGGING_RC_NOERROR);
  EXPECT_THAT(ReachedFrom("A"), ElementsAre("D", "C")) << "a skipped event still follows links";
  EXPECT_FALSE(Logging_CheckLevel("A", kInformation));
  EXPECT_TRUE(Logging_CheckLevel("A", kWarning) && Logging_CheckLevel("A", 0));
  EXPECT_TRUE(Logger().ChannelExists("re:[AZ]", /*local_only=*/true));
}

TEST_F(ChannelManagerTest, ARedirectionBypassesTheChannelAndItsLinks) {
  Create({"A", "B", "a", "b"});
  Logger().LinkChannel("a", "A");
  Logger().LinkChannel("b", "B");
  ASSERT_EQ(Logger().RedirectChannel("A", "B"), LOGGING_RC_NOERROR);
  EXPECT_EQ(Logger().RedirectChannel("B", "A"), LOGGING_RC_ENDLESS_LOOP);
  EXPECT_THAT(ReachedFrom("A"), ElementsAre("B", "b"));

  Logger().RemoveChannel("re:[aB]");
  EXPECT_THAT(ReachedFrom("A"), ElementsAre("A"));
  EXPECT_THAT(Logger().GetLinks("A"), IsEmpty());
}

TEST_F(ChannelManagerTest, ANewTypeKeepsTheRoutesToAChannelButNotItsOwn) {
  Create({"A", "B", "C"});
  Logger().LinkChannel("B", "A");
  Logger().LinkChannel("C", "B");
  ASSERT_EQ(TuneChannel("B", BareFile("b.log")), LOGGING_RC_NOERROR);
  EXPECT_THAT(ReachedFrom("A"), ElementsAre("A"));
  EXPECT_EQ(Read("b.log"), "\n");

  EXPECT_EQ(TuneChannel("B", GateConfig()), LOGGING_RC_INVALID_PARAM);
  EXPECT_THAT(Logger().GetChannels(), ElementsAre("A", "C"));
  EXPECT_THAT(Logger().GetLinks("A"), IsEmpty());
}

TEST_F(ChannelManagerTest, ATracerMayLogButNeitherLoopsNorDeadlocks) {
  Create({"A"});
  Recorder other;
  other.Become("other");
  reached_.OnEvent = [] {
    for (const char* channel : {"A", "other", "null"}) Say(channel, "echo");
    EXPECT_EQ(TuneChannel("A", NullConfig()), LOGGING_RC_INTERNAL);
  };
  EXPECT_THAT(ReachedFrom("A"), ElementsAre("A"));
  EXPECT_THAT(other.Take(), ElementsAre("echo"));
}

TEST_F(ChannelManagerTest, AChannelsThreadNeverWaitsForTheMapButCanPanic) {
  TuneChannel("panic", BareFile("panic.log"));
  Recorder trace;
  trace.Become("logging-trace");
  // The trace of SetLevel comes under the write lock.
  trace.OnEvent = [] {
    CreateChannelThread([] {
      Say("panic", "dropped");
      LogTrace("dropped");
      EXPECT_FALSE(Logging_CheckLevel("panic", 0));
      PanicMessage("disk %s", "full");
    }).join();
  };
  Logger().SetLevel("panic", kBlocked);
  trace.OnEvent = nullptr;
  EXPECT_EQ(Read("panic.log"), "disk full\n\n");
}

TEST_F(ChannelManagerTest, ChannelsCanBeChangedWhileThreadsLogWithoutAPause) {
  TuneChannel("busy", BareFile("busy.log"));
  std::atomic<bool> done = false;
  std::atomic<size_t> lines = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      for (; !done; ++lines) Log(LOG_TAG, kCritical, Channel("busy"), "line");
    });
  }
  while (lines < 1000) std::this_thread::yield();
  for (int round = 0; round < 10; ++round) {
    EXPECT_EQ(TuneChannel("busy", BareFile("busy.log")), LOGGING_RC_NOERROR);
    EXPECT_EQ(Logger().LinkChannel("null", "busy"), LOGGING_RC_NOERROR);
    EXPECT_EQ(Logger().RemoveChannel("null"), LOGGING_RC_NOERROR);
  }
  done = true;
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(Read("busy.log").size(), lines * std::string_view("line\n").size());
  EXPECT_EQ(Logger().GetUsageCount("busy"), lines);
}

}  // namespace
}  // namespace Logging::Testing
