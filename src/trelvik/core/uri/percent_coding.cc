#include "trelvik/core/uri/percent_coding.h"

#include "trelvik/core/error.h"
#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"

namespace Common {
namespace {

bool IsAllowedInUri(char symbol, uint32_t allowed) {
  constexpr std::string_view kNever = "\"#<>[]^`{}";
  constexpr std::string_view kDelimiters = "/?:&=+@%;";  // in the order of their UriSymbols bits
  if (symbol <= ' ' || symbol > '~' || kNever.find(symbol) != std::string_view::npos) return false;
  const size_t bit = kDelimiters.find(symbol == '\\' ? '/' : symbol);
  return bit == std::string_view::npos || (allowed >> bit & 1) != 0;
}

unsigned StringToHexDigit(char symbol) {
  if (IsAsciiHexDigit(symbol)) return AsciiDigitValue(symbol);
  throw Error(LINE_TAG, kUriBadEscape, TEXT_URI_INCORRECT_SYMBOL,
              {{"symbol", Widen({&symbol, 1})}});
}

}  // namespace

std::string EncodeSymbols(std::string_view text, uint32_t allowed) {
  constexpr std::string_view kHexDigits = "0123456789abcdef";
  std::string encoded;
  for (const char symbol : text) {
    const auto byte = static_cast<unsigned char>(symbol);
    if (IsAllowedInUri(symbol, allowed)) {
      encoded += symbol;
    } else {
      encoded += {'%', kHexDigits[byte >> 4], kHexDigits[byte & 0xF]};
    }
  }
  return encoded;
}

String EncodeSymbols(StringView text, uint32_t allowed) {
  return Widen(EncodeSymbols(ConvertToUtf8(text), allowed));
}

std::string DecodeSymbols(std::string_view text) {
  std::string decoded;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '%' && i + 2 < text.size()) {
      const unsigned high = StringToHexDigit(text[++i]);
      decoded += static_cast<char>(high << 4 | StringToHexDigit(text[++i]));
    } else {
      decoded += text[i];
    }
  }
  return decoded;
}

}  // namespace Common

Common::String UriImpl::ToString(std::string_view text) {
  Common::String converted;
  if (!Common::ConvertFromUtf8(converted, text)) {
    throw Common::Error(LINE_TAG, Common::kUriNotUtf8, TEXT_URI_CANNOT_CONVERT_STRING,
                        {{"string", text}});
  }
  return converted;
}
