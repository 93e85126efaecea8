#include "trelvik/core/markup/format_message.h"

#include <utility>

#include "trelvik/core/debug/assertion.h"
#include "trelvik/core/markup/subformats.h"
#include "trelvik/core/text/numbers.h"
#include "trelvik/core/text/trim.h"

namespace Fdisk {
namespace {

using Common::String;
using Common::StringView;

constexpr size_t kPastEnd = StringView::npos;

// The section behind the '{', ',' or '}' at `position`, which moves to the section's end.
StringView GetSection(StringView text, size_t& position) {
  if (position == kPastEnd || text[position] == u'}') return {};
  const size_t start = position + 1;
  size_t depth = 0;
  for (position = start; position < text.size(); ++position) {
    const char16_t unit = text[position];
    if (depth == 0 && (unit == u',' || unit == u'}')) return text.substr(start, position - start);
    if (unit == u'{') ++depth;
    if (unit == u'}') --depth;
  }
  position = kPastEnd;
  return {};
}

}  // namespace

FormatMessage::FormatMessage(StringView pattern) : text_(pattern) {
  Register(FORMAT_SIMPLE, SubformatSimple);
  Register(FORMAT_CHOICE, SubformatChoice);
  Register(FORMAT_BYTESIZE, SubformatBytesize);
  Register(FORMAT_CURRENCY, SubformatCurrency);
}

void FormatMessage::Register(StringView name, Subformat subformat) {
  subformats_.insert_or_assign(String(name), std::move(subformat));
}

FormatMessage& FormatMessage::operator<<(StringView argument) {
  ReplaceArguments(argument);
  ++next_argument_;
  return *this;
}

void FormatMessage::ReplaceArguments(StringView argument) {
  size_t position = 0;
  while ((position = text_.find(u'{', position)) != kPastEnd) {
    const size_t start = position;
    uint64_t index = 0;
    if (!TextToNumber(index, GetSection(text_, position)) || index != next_argument_) continue;
    const StringView name = Core::TrimBlanks(GetSection(text_, position));
    const StringView parameters = GetSection(text_, position);
    if (position == kPastEnd) return;

    const String result = Format(name.empty() ? FORMAT_SIMPLE : name, argument, parameters);
    text_.replace(start, position + 1 - start, result);
    position = start + result.size();
  }
}

String FormatMessage::Format(StringView name, StringView argument, StringView parameters) const {
  const auto subformat = subformats_.find(name);
  if (subformat != subformats_.end()) return subformat->second(argument, parameters);
  SAFE_ASSERT(false);
  return {};
}

}  // namespace Fdisk
