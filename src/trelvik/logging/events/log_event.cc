#include "trelvik/logging/events/log_event.h"

#include <unistd.h>

#include <charconv>
#include <cstring>

#include "trelvik/logging/events/colorizer.h"
#include "trelvik/logging/host/paths.h"
#include "trelvik/logging/vocabulary/constants.h"
#include "trelvik/logging/vocabulary/name_template.h"

namespace Logging {
namespace {

constexpr uint32_t kMessageFlags = OF_DUMPERROR | OF_DUMPLINE | OF_DUMPFUNCTION | BF_ESCAPES;
constexpr uint32_t kBodyFlags = kMessageFlags | OF_SIGNATURE | OF_NOLF;
constexpr char kHiveSeparator = '#';
constexpr size_t kCodeDigits = 8;
constexpr size_t kSignatureLength = std::string_view("I00000000: ").size();

char LevelLetter(int level) {
  constexpr std::string_view kLetters = "DIWEC";
  return level >= kDebug && level <= kCritical ? kLetters[level - kDebug] : ' ';
}

void AppendSignature(const CommonData& common, std::pmr::string& body) {
  constexpr std::string_view kHexDigits = "0123456789ABCDEF";
  char signature[] = "?00000000: ";
  signature[0] = LevelLetter(common.Level);
  char* digit = &signature[kCodeDigits];
  for (uint32_t code = uint32_t{common.Module} << 16 | common.Code; code != 0; code >>= 4) {
    *digit-- = kHexDigits[code & 0xF];
  }
  body.append(signature, kSignatureLength);
}

void AppendDecimal(uint64_t number, std::string& line) {
  char digits[20];
  line.append(digits, std::to_chars(digits, std::end(digits), number).ptr - digits);
}

}  // namespace

LogEvent::LogEvent(const CommonData& common, const SourceData& source)
    : common_(common), source_(source) {
  if (const char* separator =
          common.Channel ? std::strchr(common.Channel, kHiveSeparator) : nullptr) {
    channel_id_.emplace(common.Channel, separator);
  }
  const auto* error = std::get_if<ErrorSource>(&source_);
  const _log_error_formatter format = ErrorsFormatter;
  if (error && format) {
    format(common.Channel, common.Level, error->Error, nullptr, /*brief=*/true, &common_.Module,
           &common_.Code);
  }
}

const char* LogEvent::GetChannelID() const {
  return channel_id_ ? channel_id_->c_str() : common_.Channel;
}

std::string_view LogEvent::GetHive() const {
  return channel_id_ ? common_.Channel + channel_id_->size() + 1 : "";
}

void LogEvent::MarkReceived(Origin origin, std::string_view timestamp, Common::ThreadId sender) {
  received_from_ = origin;
  timestamp_ = Timestamp::Parse(timestamp);
  thread_ = sender;
}

std::string_view LogEvent::GetTimestamp(uint32_t flags) {
  if (!timestamp_) timestamp_.emplace(EventTimeNow());
  return flags & OF_TZD ? timestamp_->WithZone() : timestamp_->Plain();
}

void LogEvent::FormatMessageText(uint32_t flags) {
  if (message_flags_ == (flags & kMessageFlags)) return;
  message_flags_.reset();
  BuildMessage(common_, source_, flags, message_);
  if (!(flags & BF_ESCAPES)) RemoveEscapeChars(message_);
  message_flags_ = flags & kMessageFlags;
}

void LogEvent::AppendLead(uint32_t flags, std::string& line) {
  if (flags & OF_TIMESTAMP) line += GetTimestamp(flags);
  if (flags & OF_PNAME) line += GetProcessName();
  if (flags & OF_PID) {
    line += '(';
    AppendDecimal(getpid(), line);
    line += ") ";
  }
  if (flags & OF_TID) {
    AppendDecimal(thread_, line);
    line += ' ';
  }
}

std::string_view LogEvent::GetOutputBuffer(uint32_t flags, const PrefixParams& prefix) {
  if (!prefix.Resolved) {
    return GetOutputBuffer(flags, {ProcessTemplate(prefix.Text, {.Target = common_.Channel})});
  }
  if (body_flags_ != (flags & kBodyFlags) || prefix_ != prefix.Text) {
    body_flags_.reset();
    prefix_ = prefix.Text;
    BuildBody(flags);
    body_flags_ = flags & kBodyFlags;
  }
  return body_;
}

void LogEvent::GetOutputBuffer(uint32_t flags, const PrefixParams& prefix, std::string& line) {
  line.clear();
  AppendLead(flags, line);
  line += GetOutputBuffer(flags, prefix);
}

void LogEvent::BuildBody(uint32_t flags) {
  FormatMessageText(flags);
  const auto* buffer = std::get_if<BufferSource>(&source_);
  const std::string_view text = buffer ? buffer->Bytes : message_;

  body_.clear();
  body_.reserve(kSignatureLength + prefix_.size() + text.size() + 1);
  if (flags & OF_SIGNATURE) AppendSignature(common_, body_);
  body_ += prefix_;
  body_ += text;
  if (!(flags & OF_NOLF)) body_ += '\n';
}

}  // namespace Logging
