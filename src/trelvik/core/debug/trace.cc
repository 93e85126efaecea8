#include "trelvik/core/debug/trace.h"

#include <algorithm>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

#include "trelvik/core/debug/assertion.h"
#include "trelvik/core/non_copyable.h"
#include "trelvik/core/threads/per_process.h"
#include "trelvik/core/threads/thread_id.h"

namespace Common {
namespace {

// What a logic that does not filter by itself gets at least.
constexpr EventLevel kTraceLevel = EventLevel::Information;

// The registered logics. No lock is held while one of them is called, so it may itself send, add
// and remove.
class CompositeTraceLogic {
 public:
  // With the parent's logics, after a fork.
  explicit CompositeTraceLogic(const CompositeTraceLogic* parents) {
    if (!parents) return;
    for (const std::shared_ptr<Entry>& entry : parents->entries_) {
      entries_.push_back(std::make_shared<Entry>(Entry{entry->Logic}));
    }
  }

  void Add(TraceLogic& logic) {
    const std::lock_guard lock(mutex_);
    if (Find(logic) == entries_.end()) entries_.push_back(std::make_shared<Entry>(Entry{&logic}));
  }

  void Remove(TraceLogic& logic) {
    std::unique_lock lock(mutex_);
    const auto position = Find(logic);
    if (position == entries_.end()) return;
    const std::shared_ptr<Entry> entry = *position;
    entries_.erase(position);
    entry->Logic = nullptr;
    const auto is_this_thread = [](ThreadId sender) { return sender == GetCurrentThreadId(); };
    visit_ended_.wait(lock, [&] {
      return std::all_of(entry->Senders.begin(), entry->Senders.end(), is_this_thread);
    });
  }

  // Calls `send` with each logic that takes events of the level.
  template <typename Send>
  void Forward(EventLevel level, const Send& send) {
    for (const std::shared_ptr<Entry>& entry : Snapshot()) {
      const Visit visit(*this, *entry);
      TraceLogic* const logic = visit.Logic();
      if (logic == nullptr) continue;
      if (level >= kTraceLevel || logic->SupportsLevelFiltering()) send(*logic);
    }
  }

 private:
  struct Entry {
    TraceLogic* Logic;              // null once removed
    std::vector<ThreadId> Senders;  // one for each call in progress
  };
  using Entries = std::vector<std::shared_ptr<Entry>>;

  // Keeps the removal of a logic waiting while this thread calls it.
  class Visit : NonCopyable {
   public:
    Visit(CompositeTraceLogic& hub, Entry& entry) : hub_(hub), entry_(entry) {
      const std::lock_guard lock(hub_.mutex_);
      entry_.Senders.push_back(GetCurrentThreadId());
      logic_ = entry_.Logic;
    }

    ~Visit() {
      const std::lock_guard lock(hub_.mutex_);
      std::vector<ThreadId>& senders = entry_.Senders;
      senders.erase(std::find(senders.begin(), senders.end(), GetCurrentThreadId()));
      hub_.visit_ended_.notify_all();
    }

    // Null when it has been removed since the snapshot.
    TraceLogic* Logic() const { return logic_; }

   private:
    CompositeTraceLogic& hub_;
    Entry& entry_;
    TraceLogic* logic_;
  };

  Entries::iterator Find(const TraceLogic& logic) {
    return std::find_if(entries_.begin(), entries_.end(),
                        [&logic](const auto& entry) { return entry->Logic == &logic; });
  }

  Entries Snapshot() {
    const std::lock_guard lock(mutex_);
    return entries_;
  }

  std::mutex mutex_;  // guards the list and all of its entries
  std::condition_variable visit_ended_;
  Entries entries_;
};

CompositeTraceLogic& Hub() {
  static constinit PerProcess<CompositeTraceLogic> hub;
  return hub.Get();
}

[[maybe_unused]] const bool kAssertionsReachTheHub = (AssertionSetLogger(&Event), true);

}  // namespace

void AddTraceLogic(TraceLogic& logic) { Hub().Add(logic); }

void RemoveTraceLogic(TraceLogic& logic) { Hub().Remove(logic); }

void Event(const char* channel, EventLevel level, uint32_t module, uint32_t code,
           const char16_t* text) {
  Hub().Forward(level, [&](TraceLogic& logic) { logic.Trace(channel, level, module, code, text); });
}

void Event(const char* channel, EventLevel level, uint32_t module, uint32_t code,
           const char16_t* text, std::span<const EventField> fields) {
  Hub().Forward(level, [&](TraceLogic& logic) {
    logic.TraceWithFields(channel, level, module, code, text, fields);
  });
}

void Event(EventLevel level, uint32_t module, uint32_t code, const char16_t* text) {
  Event(nullptr, level, module, code, text);
}

void Event(EventLevel level, uint32_t module, uint32_t code, const char* text) {
  Event(nullptr, level, module, code, text != nullptr ? Widen(text).c_str() : nullptr);
}

void Event(const char* channel, EventLevel level, const Error& error) {
  Hub().Forward(level, [&](TraceLogic& logic) { logic.TraceError(channel, level, error); });
}

void Event(EventLevel level, const Error& error) { Event(nullptr, level, error); }

}  // namespace Common
