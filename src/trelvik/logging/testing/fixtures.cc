#include "trelvik/logging/testing/fixtures.h"

#include <utility>

#include "tests/support/command.h"
#include "trelvik/core/host/module_path.h"
#include "trelvik/core/text/utf8.h"

namespace Logging::Testing {

Recorder::Recorder() {
  AddRef = [](_log_tracer_t* self) { ++static_cast<Recorder*>(self)->References; };
  Release = [](_log_tracer_t* self) { return static_cast<Recorder*>(self)->References--; };
  Trace = [](_log_tracer_t* self, const char*, int, uint16_t, uint16_t, const char16_t* text) {
    static_cast<Recorder*>(self)->Add(Common::ConvertToUtf8(text));
  };
  TraceWithFields = [](_log_tracer_t* self, const char*, int, uint16_t, uint16_t, const char16_t*,
                       const _log_event_field*, int count) {
    static_cast<Recorder*>(self)->Add(std::to_string(count) + " fields");
  };
  TraceError = [](_log_tracer_t* self, const char*, int, const _log_error_t*) {
    static_cast<Recorder*>(self)->Add("an error");
  };
}

Recorder::~Recorder() {
  if (!channel_.empty()) Logger().RemoveChannel(channel_);
}

void Recorder::Become(const std::string& channel, uint32_t flags) {
  CustomConfig config;
  config.Level = 0;
  config.Flags = flags;
  config.TracerIf = this;
  channel_ = channel;
  ASSERT_EQ(Logger().TuneChannel(channel, config), LOGGING_RC_NOERROR);
}

Lines Recorder::Take(size_t count) {
  std::unique_lock lock(mutex_);
  added_.wait_for(lock, std::chrono::seconds(60), [&] { return lines_.size() >= count; });
  return std::exchange(lines_, {});
}

void Recorder::Add(std::string text) {
  if (OnEvent) OnEvent();
  const std::lock_guard lock(mutex_);
  lines_.push_back(std::move(text));
  added_.notify_all();
}

FileConfig LoggingTest::BareFile(const std::string& name, uint32_t max_size) const {
  FileConfig config((folder_ / name).c_str(), /*append=*/true, max_size, /*one_day=*/false);
  config.Level = 0;
  config.Flags = 0;
  return config;
}

void Say(const char* channel, const std::string& text) {
  Log(LOG_TAG, kInformation, Channel(channel), "%s", text.c_str());
}

bool RanInOwnProcess() {
  const testing::UnitTest& tests = *testing::UnitTest::GetInstance();
  if (tests.test_to_run_count() == 1) return false;
  const testing::TestInfo& test = *tests.current_test_info();
  const TestSupport::CommandResult result =
      TestSupport::RunCommand(TestSupport::ShellQuote(DoGetExeFullPath()) +
                              " --gtest_filter=" + test.test_suite_name() + "." + test.name());
  EXPECT_EQ(result.status, 0) << result.output;
  return true;
}

}  // namespace Logging::Testing
