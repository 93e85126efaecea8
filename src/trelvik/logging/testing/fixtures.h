// What the tests of logging share.
#pragma once

#include <gmock/gmock.h>

#include <atomic>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "tests/support/temp_dir.h"
#include "trelvik/logging/initialize.h"
#include "trelvik/logging/log.h"
#include "trelvik/logging/manager/logging_manager.h"

namespace Logging::Testing {

using Lines = std::vector<std::string>;

// A tracer that keeps the texts it is given, from any thread.
class Recorder : public _log_tracer_t {
 public:
  Recorder();
  ~Recorder();

  // Becomes a custom channel that takes every level, until it is destroyed.
  void Become(const std::string& channel, uint32_t flags = 0);

  // The texts since the last call, after waiting a generous while for `count` of them.
  Lines Take(size_t count = 0);

  std::atomic<int> References = 0;
  std::function<void()> OnEvent;

 private:
  void Add(std::string text);

  std::string channel_;
  std::mutex mutex_;
  std::condition_variable added_;
  Lines lines_;
};

// Leaves no channel behind.
class LoggingTest : public testing::Test {
 protected:
  ~LoggingTest() override { Logger().RemoveChannel("re:.*"); }

  // A file channel of every level in the test's folder, whose lines are the bare messages.
  FileConfig BareFile(const std::string& name, uint32_t max_size = kNoLimit) const;
  std::string Read(const std::string& name) const { return TestSupport::ReadFile(folder_ / name); }

  TestSupport::TempDir folder_;
};

// Logs information.
void Say(const char* channel, const std::string& text);

// Logging starts properly only once in a process. Unless the current test is alone in this one, it
// is run in another, and the answer is true.
bool RanInOwnProcess();

}  // namespace Logging::Testing
