#include "trelvik/config/registry/value_text.h"

#include <locale>
#include <optional>
#include <sstream>

#include "trelvik/config/registry/item.h"
#include "trelvik/core/text/base64.h"
#include "trelvik/core/text/numbers.h"

namespace Common::Registry {
namespace {

constexpr char16_t kQuote = u'"';
constexpr char16_t kLineSeparator = u'\n';
constexpr char16_t kTypeNumberEnd = u';';
constexpr size_t kTypeNumberDigits = 8;

TypeAndData AddQuotes(StringView type, const String& text) {
  return {String(type), kQuote + text + kQuote};
}

StringView WithoutQuotes(StringView text) {
  const size_t first = text.find(kQuote);
  const size_t last = text.rfind(kQuote);
  return first == last ? text : text.substr(first + 1, last - first - 1);
}

struct SerializeVisitor {
  TypeAndData operator()(const String& text) const { return AddQuotes(TYPE_STRING, text); }

  TypeAndData operator()(const std::vector<String>& lines) const {
    String text;
    for (const String& line : lines) text += line + kLineSeparator;
    if (!text.empty()) text.pop_back();
    return AddQuotes(TYPE_MULTISTRING, text);
  }

  TypeAndData operator()(uint32_t number) const { return AddQuotes(TYPE_DWORD, ToString(number)); }
  TypeAndData operator()(uint64_t number) const { return AddQuotes(TYPE_QWORD, ToString(number)); }

  TypeAndData operator()(const std::vector<uint8_t>& bytes) const {
    return AddQuotes(TYPE_BINARYVALUE, Widen(Base64::Encode(bytes)));
  }

  TypeAndData operator()(const TypedBinaryValue& value) const {
    return AddQuotes(TYPE_TYPEDBINARYVALUE, HexNumberToText(value.Type) + kTypeNumberEnd +
                                                Widen(Base64::Encode(value.Data)));
  }
};

using Parsed = std::optional<RegValueData>;

Parsed ParseString(StringView text) { return String(text); }

Parsed ParseLines(StringView text) {
  std::vector<String> lines;
  do {
    const auto [line, rest] = SplitPath(text, kLineSeparator);
    lines.emplace_back(line);
    text = rest;
  } while (!text.empty());
  return lines;
}

template <typename Number>
Parsed ParseNumber(StringView text) {
  std::istringstream stream(Narrow(text).c_str());
  stream.imbue(std::locale::classic());
  Number number = 0;
  if (!(stream >> number) || !stream.eof()) return std::nullopt;
  return number;
}

Parsed ParseBytes(StringView text) { return Base64::Decode(text); }

Parsed ParseTypedBytes(StringView text) {
  if (text.find(kTypeNumberEnd) != kTypeNumberDigits) return std::nullopt;
  uint64_t type = 0;
  auto bytes = Base64::Decode(text.substr(kTypeNumberDigits + 1));
  if (!bytes || !TextToNumber(type, text.substr(0, kTypeNumberDigits), 16)) return std::nullopt;
  return TypedBinaryValue{static_cast<uint32_t>(type), std::move(*bytes)};
}

constexpr std::pair<StringView, Parsed (*)(StringView)> kParsers[] = {
    {TYPE_STRING, ParseString},          {TYPE_MULTISTRING, ParseLines},
    {TYPE_DWORD, ParseNumber<uint32_t>}, {TYPE_QWORD, ParseNumber<uint64_t>},
    {TYPE_BINARYVALUE, ParseBytes},      {TYPE_TYPEDBINARYVALUE, ParseTypedBytes},
};

}  // namespace

TypeAndData Serialize(const RegValueData& value) { return std::visit(SerializeVisitor(), value); }

Error Deserialize(const TypeAndData& stored, RegValueData& value) {
  for (const auto& [type, parse] : kParsers) {
    if (type != stored.Type) continue;
    Parsed parsed = parse(WithoutQuotes(stored.Data));
    if (!parsed) return RegistryError(LINE_TAG, kRegFailedToReadValue);
    value = std::move(*parsed);
    return Success;
  }
  return RegistryError(LINE_TAG, kRegBadValueType);
}

}  // namespace Common::Registry
