#include "trelvik/core/error_message.h"

#include "trelvik/core/text/control_characters.h"
#include "trelvik/core/text/numbers.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"

namespace Common {
namespace {

constexpr StringView kLineStart = u"\n| ";
constexpr StringView kRecordSeparator = u"\n|";
constexpr StringView kValueSeparator = u": ";
constexpr EventLevel kNoLevel{255};

String Caption(TextFromMessageFile id) { return String(ViewOrEmpty(GetTextFromMessageFile(id))); }

// Texts and fields quote what peers have sent, which must not steer a terminal or forge a line.
String AdaptMultiLineText(StringView text) {
  String adapted;
  for (const char16_t unit : ConvertFromUtf8(ReplaceControlCharacters(ConvertToUtf8(text), "\n"))) {
    if (unit == u'\n') {
      adapted += kLineStart;
    } else {
      adapted += unit;
    }
  }
  return adapted;
}

String Line(StringView caption, StringView value) {
  return String(kLineStart).append(caption).append(kValueSeparator).append(value);
}

String Line(TextFromMessageFile caption, StringView value) { return Line(Caption(caption), value); }

String LevelName(EventLevel level) {
  switch (level) {
    case EventLevel::Debug:
      return Caption(TEXT_COMMON_EVENT_MESSAGE_LEVEL_DEBUG);
    case EventLevel::Information:
      return Caption(TEXT_COMMON_EVENT_MESSAGE_LEVEL_INFORMATION);
    case EventLevel::Warning:
      return Caption(TEXT_COMMON_EVENT_MESSAGE_LEVEL_WARNING);
    case EventLevel::Error:
      return Caption(TEXT_COMMON_EVENT_MESSAGE_LEVEL_ERROR);
    case EventLevel::CriticalError:
      return Caption(TEXT_COMMON_EVENT_MESSAGE_LEVEL_CRITICAL_ERROR);
  }
  return ToString(static_cast<int32_t>(level));
}

String GetEventLevelInfo(EventLevel level) {
  if (level == kNoLevel) return {};
  return Line(TEXT_COMMON_EVENT_MESSAGE_LEVEL, LevelName(level));
}

String GetEventChannelInfo(std::string_view channel) {
  if (channel.empty()) return {};
  return Line(TEXT_COMMON_EVENT_MESSAGE_CHANNEL, Widen(channel));
}

String FormatTag(const LineTag& tag) {
  String lines = Line(TEXT_COMMON_ERROR_MESSAGE_LINEINFO, ToHexString(tag.Id));
  if (tag.File != nullptr) {
    lines += Line(TEXT_COMMON_ERROR_MESSAGE_FILEINFO, Widen(tag.File) + u':' + ToString(tag.Line));
  }
  if (tag.Function != nullptr) {
    lines += Line(TEXT_COMMON_ERROR_MESSAGE_CODEINFO, Widen(tag.Function));
  }
  return lines;
}

String FieldValue(const ErrorField& field) {
  if (const auto wide = field.Text.AsWide()) return String(*wide);
  if (const auto narrow = field.Text.AsNarrow()) return ConvertFromUtf8(*narrow);
  return ToHexString(field.Number);
}

String FormatErrorField(const ErrorField& field) {
  return Line(Widen(field.Name), AdaptMultiLineText(FieldValue(field)));
}

// The head record of `error`, with the lines about the event between its text and its place.
String FormatErrorDetails(const Error& error, TextFromMessageFile heading, StringView event = {}) {
  String details = Caption(heading) + u' ' + ToHexString(error.Code().Value());
  if (!error) return details.append(event).append(FormatTag(Error::SuccessTag));

  const ErrorData& record = *error.Head();
  if (const String text = record.GetText(); !text.empty()) {
    details.append(kValueSeparator).append(AdaptMultiLineText(text));
  }
  details.append(event).append(FormatTag(record.Tag()));
  for (const ErrorField& field : record.Fields()) details += FormatErrorField(field);
  return details;
}

}  // namespace

String FormatErrorMessage(const Error& error) {
  if (!error) return Caption(TEXT_COMMON_ERROR_MESSAGE_SUCCESS);
  return FormatEventMessage(nullptr, kNoLevel, error);
}

String FormatEventMessage(const char* channel, EventLevel level, const Error& error) {
  const String event = GetEventLevelInfo(level) + GetEventChannelInfo(ViewOrEmpty(channel));
  String message = FormatErrorDetails(error, TEXT_COMMON_ERROR_MESSAGE_ERROR, event);
  for (Error cause = error.Cause(); cause; cause = cause.Cause()) {
    message.append(kRecordSeparator).append(kLineStart);
    message += FormatErrorDetails(cause, TEXT_COMMON_ERROR_MESSAGE_SUBERROR);
  }
  return message;
}

}  // namespace Common
