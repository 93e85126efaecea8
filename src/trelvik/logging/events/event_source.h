// What a caller hands over with an event, and the message that comes of it. All pointers are
// borrowed for as long as the logging call lasts.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory_resource>
#include <string>
#include <string_view>
#include <variant>

#include "trelvik/logging/events/printf_call.h"
#include "trelvik/logging/events/timestamp.h"
#include "trelvik/logging/vocabulary/records.h"

namespace Logging {

struct CommonData {
  const char* Channel;  // As the caller wrote it, with its hive; null is the default channel.
  int Level;
  uint16_t Module = 0;
  uint16_t Code = 0;
};

struct TextSource {
  const char16_t* Text;
  const _log_event_field* Fields = nullptr;
  int Count = 0;
};

struct ErrorSource {
  const _log_error_t* Error;
};

struct FormatSource {
  const PrintfCall* Call;
  const _log_line_tag* Tag = nullptr;
};

// Has no message: the bytes go into the line as they are.
struct BufferSource {
  std::string_view Bytes;
};

struct EnterSource {
  const _log_line_tag* Tag;
  uint64_t Id;
  const PrintfCall* Call;
};

struct LeaveSource {
  const _log_line_tag* Tag;
  const _log_enter_section_info* Section;
  bool Exception;
  EventTime Time;
};

using SourceData =
    std::variant<TextSource, ErrorSource, FormatSource, BufferSource, EnterSource, LeaveSource>;

// Without it, an error has an empty message.
extern std::atomic<_log_error_formatter> ErrorsFormatter;
// Without it, fields are left out.
extern std::atomic<_log_fields_formatter> FieldsFormatter;

// The longest message that is made of a format.
inline constexpr size_t kMaxFormattedLength = 16382;

// Replaces `text` by the message under OF_DUMPERROR, OF_DUMPLINE and OF_DUMPFUNCTION of `flags`.
void BuildMessage(const CommonData& common, const SourceData& source, uint32_t flags,
                  std::pmr::string& text);

// "Ns::Cls::Run" of "void Ns::Cls::Run(int)".
std::string_view QualifiedFunction(std::string_view signature);

}  // namespace Logging
