// This program's errors and typed fields as texts. Logging::Initialize installs both formatters.
#pragma once

#include <cstdint>

#include "trelvik/core/debug/trace.h"
#include "trelvik/core/error.h"
#include "trelvik/core/text/string.h"
#include "trelvik/logging/vocabulary/records.h"

namespace Logging {

struct ErrorFormatter {
  static const _log_error_t* ToRecord(const Common::Error& error) {
    return reinterpret_cast<const _log_error_t*>(&error);
  }

  // A _log_error_formatter: the head's own text when brief, else the event text of the whole chain.
  static void FormatCommonError(const char* channel, int level, const _log_error_t* record,
                                char** text, uint8_t brief, uint16_t* module, uint16_t* code);
};

struct FieldFormatter {
  static const _log_event_field* ToRecords(const Common::EventField* fields) {
    return reinterpret_cast<const _log_event_field*>(fields);
  }

  // A _log_fields_formatter: message; name="value", name="value"
  static void FormatField(const char16_t* message, const _log_event_field* records, int count,
                          char** text);
  static Common::String ConvertToString(const Common::EventField& field);
};

}  // namespace Logging
