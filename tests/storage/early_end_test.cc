// Programs that end in the middle of their work on the service.

#include "libkiv_io/format.h"
#include "tests/storage/testing/storage_test_base.h"
#include "tests/support/command.h"

namespace {

using testing::HasSubstr;
using TestSupport::ShellQuote;

constexpr bool kLosesBytes = true;

// early_end_main.cc tells what the program can be doing, and how it can end.
struct EarlyEnd {
  const char* work;
  const char* end;
  bool loses_bytes = false;
  const char* fault = "";
  int runs = 1;
};

constexpr char kGoneInAWrite[] = R"({"request": "append", "after_bytes": 3000000, "do": "stop"})";
constexpr char kGoneInARead[] = R"({"request": "read", "after_bytes": 3000000, "do": "stop"})";

constexpr EarlyEnd kCases[] = {
    {"idle", "return"},
    {"idle", "exit"},
    {"idle", "signal"},
    {"idle", "atexit"},
    {"idle", "coroutine"},
    {"calling", "exit"},
    {"calling", "signal"},
    {"timing", "signal", !kLosesBytes, "", 10},  // Each has to hit the right moment.
    {"reading", "return"},
    {"reading", "signal"},
    {"reading", "exit", !kLosesBytes, kGoneInARead},
    {"unsynced", "return", kLosesBytes},
    {"writing", "return", kLosesBytes},
    {"writing", "exit", kLosesBytes, kGoneInAWrite},
    {"file", "return", kLosesBytes},
    {"file", "signal", kLosesBytes, kGoneInAWrite},
    {"archive", "exit"},
    {"archive", "signal", !kLosesBytes, kGoneInAWrite},
};

struct EarlyEnds : testing::TestWithParam<unsigned> {};
INSTANTIATE_TEST_SUITE_P(, EarlyEnds, testing::Values(kOrvelProtoV1, kOrvelProtoV2),
                         [](const auto& each) { return "v" + std::to_string(each.param); });

TEST_P(EarlyEnds, EndTheProgramAtOnceAndTellWhatIsLost) {
  for (const EarlyEnd& each : kCases) {
    SCOPED_TRACE(kiv_format("%s, %s, %s", each.work, each.end, each.fault));
    const TestSupport::StandIn service(
        kiv_format(R"({"accounts": {"alice": {"files": {"1/source": 4000000}}}, "faults": [%s]})",
                   each.fault));
    // Handles are left open on purpose, and a handler that calls `exit` may do whatever exit does.
    constexpr char kSanitizers[] =
        "ASAN_OPTIONS=detect_leaks=0 TSAN_OPTIONS=report_signal_unsafe=0";
    for (int run = 0; run < each.runs; ++run) {
      const Stopwatch watch;
      const auto [status, output] = TestSupport::RunCommand(kiv_format(
          "%s timeout -s KILL 60 %s %s %s %s %u %s %s 2>&1", kSanitizers,
          ShellQuote(TestSupport::ProgramPath("early_end")).c_str(),
          service.Gateway().HostPort.c_str(), ShellQuote(service.ClientCertificate().Pem).c_str(),
          ShellQuote(service.Authority()).c_str(), GetParam(), each.work, each.end));
      EXPECT_EQ(status, 7) << output;
      EXPECT_LT(watch.Seconds(), 20);
      const char* loss = each.loses_bytes ? "/1/target' is neither synced nor closed" : "";
      EXPECT_THAT(output, HasSubstr(loss));
    }
  }
}

}  // namespace
