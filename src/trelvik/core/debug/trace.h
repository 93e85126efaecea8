#pragma once

#include <cstdint>
#include <span>

#include "trelvik/core/debug/event_level.h"
#include "trelvik/core/error.h"

// The trace hub: how code reports events without knowing about logging. Events go to every
// registered TraceLogic, on the sender's thread; with none registered they go nowhere. Any thread
// may send, add and remove at any time. A null channel is the default channel.

namespace Common {

// One typed detail of an event. The hub hands it on unread.
struct EventField {
  // Says which member of Value holds. The three kinds of number each have a second name, which is
  // shown like the first.
  enum class Type : uint32_t {
    Signed = 0,
    Unsigned = 1,
    Real = 2,
    LongReal = 3,
    WideText = 4,
    LongSigned = 5,
    LongUnsigned = 6,
    NarrowText = 7,
    Flag = 8,
  };

  const char* Name = "";
  Type Kind = Type::Signed;
  union {
    int64_t Signed;
    uint64_t Unsigned;
    double Real;
    const char16_t* WideText;  // never null
    const char* NarrowText;    // may be null
    bool Flag;
  } Value = {};
};

// A receiver of events. It is called on any thread, on several at once; a text may be null.
class TraceLogic {
 public:
  virtual ~TraceLogic() = default;

  virtual void Trace(const char* channel, EventLevel level, uint32_t module, uint32_t code,
                     const char16_t* text) = 0;
  virtual void TraceWithFields(const char* channel, EventLevel level, uint32_t module,
                               uint32_t code, const char16_t* text,
                               std::span<const EventField> fields) = 0;
  virtual void TraceError(const char* channel, EventLevel level, const Error& error) = 0;

  // True for a logic that filters by itself; the others get nothing below Information.
  virtual bool SupportsLevelFiltering() const { return false; }
};

// Registers a logic, which stays the caller's; a second time has no effect.
void AddTraceLogic(TraceLogic& logic);

// When this returns, no other thread is inside the logic or will enter it, so it may be destroyed.
// A logic may remove itself from one of its own calls. For one that is not, or no longer,
// registered, this neither does nor waits for anything.
void RemoveTraceLogic(TraceLogic& logic);

void Event(const char* channel, EventLevel level, uint32_t module, uint32_t code,
           const char16_t* text);
void Event(const char* channel, EventLevel level, uint32_t module, uint32_t code,
           const char16_t* text, std::span<const EventField> fields);
void Event(EventLevel level, uint32_t module, uint32_t code, const char16_t* text);
// The text is widened, not decoded.
void Event(EventLevel level, uint32_t module, uint32_t code, const char* text);

void Event(const char* channel, EventLevel level, const Error& error);
void Event(EventLevel level, const Error& error);

}  // namespace Common
