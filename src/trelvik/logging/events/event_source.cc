#include "trelvik/logging/events/event_source.h"

#include <cinttypes>

#include "trelvik/core/text/utf8.h"
#include "trelvik/logging/vocabulary/constants.h"
#include "trelvik/logging/vocabulary/memory.h"

namespace Logging {
namespace {

using Common::ViewOrEmpty;

class MessageBuilder {
 public:
  MessageBuilder(const CommonData& common, uint32_t flags, std::pmr::string& text)
      : common_(common), flags_(flags), text_(text) {}

  void operator()(const TextSource& source) {
    const _log_fields_formatter format = FieldsFormatter;
    if (!source.Fields || !format) {
      text_ = Common::ConvertToUtf8(ViewOrEmpty(source.Text));
      return;
    }
    char* formatted = nullptr;
    format(source.Text, source.Fields, source.Count, &formatted);
    Take(Block<char>(formatted));
  }

  void operator()(const ErrorSource& source) {
    const _log_error_formatter format = ErrorsFormatter;
    if (!format) return;
    char* formatted = nullptr;
    const bool brief = !(flags_ & OF_DUMPERROR);
    format(common_.Channel, common_.Level, source.Error, &formatted, brief, nullptr, nullptr);
    Take(Block<char>(formatted));
  }

  void operator()(const FormatSource& source) {
    Append(*source.Call);
    if (!source.Tag) return;
    AppendLine(*source.Tag);
    if (flags_ & OF_DUMPFUNCTION) Print(" %s()", FunctionOf(*source.Tag).c_str());
  }

  void operator()(const BufferSource&) {}

  void operator()(const EnterSource& source) {
    Print(">> %s ID=%" PRIu64 " ", FunctionOf(*source.Tag).c_str(), source.Id);
    Append(*source.Call);
    AppendLine(*source.Tag);
  }

  void operator()(const LeaveSource& source) {
    const _log_enter_section_info& section = *source.Section;
    Print("<< %s ID=%" PRIu64 " %s", FunctionOf(*source.Tag).c_str(), section.Id,
          source.Exception ? "exception!!! " : "");
    constexpr uint64_t kStartOfYear10000 = 253402300800;
    if (section.StartSeconds == 0 || section.StartSeconds >= kStartOfYear10000) return;
    const uint64_t start = section.StartSeconds * 1000 + section.StartMilliseconds;
    const auto took = static_cast<int64_t>(source.Time.time_since_epoch().count() - start);
    Print("took %.3f seconds.", static_cast<double>(took) / 1000);
  }

 private:
  static std::string FunctionOf(const _log_line_tag& tag) {
    return std::string(QualifiedFunction(ViewOrEmpty(tag.function)));
  }

  void Take(Block<char> formatted) { text_ = ViewOrEmpty(formatted.get()); }

  void Append(const PrintfCall& call) { call.AppendTo(text_, kMaxFormattedLength - text_.size()); }

  [[gnu::format(printf, 2, 3)]] void Print(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Append(PrintfCall(format, arguments));
    va_end(arguments);
  }

  void AppendLine(const _log_line_tag& tag) {
    if (!(flags_ & OF_DUMPLINE)) return;
    Print(" file: %s line: %i", tag.file ? tag.file : "", static_cast<int>(tag.line));
  }

  const CommonData& common_;
  uint32_t flags_;
  std::pmr::string& text_;
};

}  // namespace

constinit std::atomic<_log_error_formatter> ErrorsFormatter = nullptr;
constinit std::atomic<_log_fields_formatter> FieldsFormatter = nullptr;

void BuildMessage(const CommonData& common, const SourceData& source, uint32_t flags,
                  std::pmr::string& text) {
  text.clear();
  std::visit(MessageBuilder(common, flags, text), source);
}

std::string_view QualifiedFunction(std::string_view signature) {
  const std::string_view head = signature.substr(0, signature.find('('));
  return head.substr(head.rfind(' ') + 1);
}

}  // namespace Logging
