#include "trelvik/logging/formatters.h"

#include "trelvik/core/error_message.h"
#include "trelvik/core/text/numbers.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/logging/vocabulary/memory.h"

namespace Logging {
namespace {

using Common::String;
using Common::ViewOrEmpty;

String TextOf(const Common::Error& error, const char* channel, int level, bool brief) {
  if (!brief) return Common::FormatEventMessage(channel, Common::EventLevel{level}, error);
  return error ? error.Head()->GetText() : String();
}

}  // namespace

void ErrorFormatter::FormatCommonError(const char* channel, int level, const _log_error_t* record,
                                       char** text, uint8_t brief, uint16_t* module,
                                       uint16_t* code) {
  if (!record) return;
  const auto& error = *reinterpret_cast<const Common::Error*>(record);
  if (text) *text = DuplicateText(Common::ConvertToUtf8(TextOf(error, channel, level, brief)));
  if (module) *module = Common::GetModuleCode(error.Code());
  if (code) *code = Common::GetErrorCode(error.Code());
}

void FieldFormatter::FormatField(const char16_t* message, const _log_event_field* records,
                                 int count, char** text) {
  if (!text) return;
  const auto* fields = reinterpret_cast<const Common::EventField*>(records);
  String result(ViewOrEmpty(message));
  for (int i = 0; fields && i < count; ++i) {
    result += i == 0 ? u"; " : u", ";
    result += Common::Widen(fields[i].Name) + u"=\"" + ConvertToString(fields[i]) + u'"';
  }
  *text = DuplicateText(Common::ConvertToUtf8(result));
}

String FieldFormatter::ConvertToString(const Common::EventField& field) {
  using Type = Common::EventField::Type;
  switch (field.Kind) {
    case Type::Signed:
    case Type::LongSigned:
      return Common::ToString(field.Value.Signed);
    case Type::Unsigned:
    case Type::LongUnsigned:
      return Common::ToString(field.Value.Unsigned);
    case Type::Real:
    case Type::LongReal:
      return Common::ToString(field.Value.Real);
    case Type::WideText:
      return String(ViewOrEmpty(field.Value.WideText));
    case Type::NarrowText:
      return Common::Widen(ViewOrEmpty(field.Value.NarrowText));
    case Type::Flag:
      return field.Value.Flag ? u"1" : u"0";
  }
  return {};
}

}  // namespace Logging
