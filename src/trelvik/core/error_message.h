#pragma once

#include "trelvik/core/debug/event_level.h"
#include "trelvik/core/error.h"
#include "trelvik/core/text/string.h"

namespace Common {

// The whole chain as people read it: of each record the code, text, place and fields, with
// captions in the current language. Every line but the first begins with '|'; the last has no line
// feed. Success gives its caption alone.
String FormatErrorMessage(const Error& error);

// The same with the event's level and its channel (null or empty: none) among the head's lines.
// Success is shown as a record with code 0.
String FormatEventMessage(const char* channel, EventLevel level, const Error& error);

}  // namespace Common
