#pragma once

#include <cstdint>
#include <memory>

#include "trelvik/core/text/string.h"
#include "trelvik/core/time/date_time.h"

namespace Common {

enum class TimeFormatType : uint32_t { Date = 0, Time = 1, DateAndTime = 2 };
enum class ISOTimeFormat : uint32_t { WithZone = 0, WithoutZone = 1 };

// Writes and reads ISO 8601 text such as 2024-05-01T10:20:30.123+02:00.
class TimeFormatISO {
 public:
  static constexpr uint32_t kFailed = 0xFFFFFFFF;

  TimeFormatISO(TimeFormatType type, ISOTimeFormat zone, bool milliseconds)
      : type_(type), zone_(zone), milliseconds_(milliseconds) {}

  // Replaces `text` by the value's own fields and returns its length; an invalid value gives an
  // empty text.
  uint32_t Format(const DateTime& value, String& text) const;

  // Reads the basic or the extended form, with or without fraction and zone, whatever this format
  // writes; a time alone is placed on 1970-01-01. The result is 0 and a local value, or kFailed
  // and an invalid one.
  uint32_t UnFormat(StringView text, DateTime& value) const;

 private:
  TimeFormatType type_;
  ISOTimeFormat zone_;
  bool milliseconds_;
};

std::unique_ptr<TimeFormatISO> CreateISOTimeFormat(TimeFormatType type, ISOTimeFormat zone,
                                                   bool milliseconds);

}  // namespace Common
