#pragma once

#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "trelvik/core/debug/trace.h"
#include "trelvik/core/text/string.h"

namespace Common::Testing {

// Collects the assertions that fail on any thread while it exists. The tests of any room may use
// it.
class AssertionWatcher : TraceLogic {
 public:
  AssertionWatcher() { AddTraceLogic(*this); }
  ~AssertionWatcher() override { RemoveTraceLogic(*this); }

  // The messages since the last call.
  std::vector<std::string> Take() {
    const std::lock_guard lock(mutex_);
    return std::exchange(messages_, {});
  }

 private:
  void Trace(const char*, EventLevel, uint32_t, uint32_t, const char16_t* text) override {
    if (!ViewOrEmpty(text).starts_with(u"Assertion failed: ")) return;
    const std::lock_guard lock(mutex_);
    messages_.push_back(Narrow(text));
  }
  void TraceWithFields(const char*, EventLevel, uint32_t, uint32_t, const char16_t*,
                       std::span<const EventField>) override {}
  void TraceError(const char*, EventLevel, const Error&) override {}

  std::mutex mutex_;
  std::vector<std::string> messages_;
};

}  // namespace Common::Testing
