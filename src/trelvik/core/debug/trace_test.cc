#include "trelvik/core/debug/trace.h"

#include <gmock/gmock.h>

#include <functional>
#include <memory>

#include "trelvik/core/testing/threads.h"
#include "trelvik/core/threads/event.h"

namespace Common {
namespace {

// Hands each event on as "channel: what came".
class Logic : public TraceLogic {
 public:
  using Receiver = std::function<void(const std::string&)>;

  explicit Logic(Receiver receiver, bool filters = false)
      : receiver_(std::move(receiver)), filters_(filters) {}

  void Trace(const char* channel, EventLevel, uint32_t, uint32_t, const char16_t* text) override {
    Receive(channel, text != nullptr ? Narrow(text) : "null");
  }
  void TraceWithFields(const char* channel, EventLevel, uint32_t, uint32_t, const char16_t*,
                       std::span<const EventField> fields) override {
    Receive(channel, fields[0].Name);
  }
  void TraceError(const char* channel, EventLevel, const Error& error) override {
    Receive(channel, Narrow(error.Head()->GetText()));
  }
  bool SupportsLevelFiltering() const override { return filters_; }

 private:
  void Receive(const char* channel, const std::string& what) {
    receiver_((channel != nullptr ? channel : "default") + (": " + what));
  }

  Receiver receiver_;
  bool filters_;
};

void Send(const char* text = "text") { Event(EventLevel::Warning, 0, 0, text); }

TEST(Trace, EventsReachEachRegisteredLogicOnce) {
  std::vector<std::string> all;
  std::vector<std::string> from_information_on;
  Logic filtering([&](const std::string& event) { all.push_back(event); }, true);
  Logic plain([&](const std::string& event) { from_information_on.push_back(event); });
  for (Logic* logic : {&filtering, &plain, &plain}) AddTraceLogic(*logic);

  const EventField field{.Name = "field"};
  Event("curl", EventLevel::Debug, 0, 0, u"debug");
  Event("kiv", EventLevel::Information, 0, 0, u"", {&field, 1});
  Event(EventLevel::Error, Error(LINE_TAG, ErrorCode(1), "error"));
  RemoveTraceLogic(plain);
  Send(nullptr);
  RemoveTraceLogic(filtering);
  Send();

  EXPECT_THAT(all,
              testing::ElementsAre("curl: debug", "kiv: field", "default: error", "default: null"));
  EXPECT_THAT(from_information_on, testing::ElementsAre("kiv: field", "default: error"));
}

TEST(Trace, RemovalWaitsForASendOnAnotherThread) {
  ::Event entered(true, false);
  ::Event leave(true, false);
  Logic logic([&](const std::string&) {
    entered.Set();
    leave.Wait();
  });
  AddTraceLogic(logic);
  const Testing::BackgroundCall send([] { Send(); });
  entered.Wait();
  const Testing::BackgroundCall removal([&logic] { RemoveTraceLogic(logic); });
  EXPECT_FALSE(removal.HasReturned());
  leave.Set();
}

TEST(Trace, LogicMayRemoveItselfAndThoseBehindIt) {
  int calls = 0;
  Logic second([&](const std::string&) { ++calls; });
  Logic first([&](const std::string&) {
    ++calls;
    RemoveTraceLogic(first);
    RemoveTraceLogic(second);
  });
  AddTraceLogic(first);
  AddTraceLogic(second);
  Send();
  Send();
  EXPECT_EQ(calls, 1);
}

TEST(Trace, LogicsComeAndGoWhileOthersSend) {
  Testing::RunOnThreads(4, [](int) {
    for (int i = 0; i < 200; ++i) {
      std::atomic<int> calls = 0;
      const auto logic = std::make_unique<Logic>([&calls](const std::string&) { ++calls; });
      AddTraceLogic(*logic);
      Send();
      RemoveTraceLogic(*logic);
      ASSERT_GE(calls, 1);
    }
  });
}

}  // namespace
}  // namespace Common
