#include "trelvik/core/uri/uri.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "trelvik/core/error.h"
#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/core/uri/percent_coding.h"

namespace Common {
namespace {

using CharClass = bool (*)(int);

bool IsOneOf(int c, std::string_view set) {
  return std::find(set.begin(), set.end(), c) != set.end();
}
bool IsSlash(int c) { return c == '/' || c == '\\'; }
bool IsSchemeChar(int c) { return IsAsciiLetter(c) || IsAsciiDigit(c) || IsOneOf(c, "+-."); }

// What may stand in a user or host name; '%' begins an escape.
bool IsNameChar(int c) {
  return IsAsciiLetter(c) || IsAsciiDigit(c) || static_cast<unsigned char>(c) >= 0x80 ||
         IsOneOf(c, " -._~!$&'()*+,;=|%");
}
bool IsUserInfoChar(int c) { return IsNameChar(c) || c == ':'; }
bool IsPathChar(int c) { return IsUserInfoChar(c) || c == '@' || IsSlash(c); }
bool IsQueryChar(int c) { return IsPathChar(c) || c == '?'; }

std::string_view Leading(std::string_view text, CharClass belongs) {
  return text.substr(0, std::find_if_not(text.begin(), text.end(), belongs) - text.begin());
}

String Decode(std::string_view text) { return UriImpl::ToString(DecodeSymbols(text)); }

// The length of the dotted quad that `text` begins with, or 0.
size_t Ipv4Length(std::string_view text) {
  size_t length = 0;
  for (int octet = 0; octet < 4; ++octet) {
    if (octet > 0 && !text.substr(length++).starts_with('.')) return 0;
    const std::string digits(Leading(text.substr(length, 3), IsAsciiDigit));
    if (digits.empty() || std::stoi(digits) > 255) return 0;
    length += digits.size();
  }
  return length;
}

// A single letter before the ':' is a drive.
bool HasScheme(std::string_view text) {
  const size_t length = Leading(text, IsSchemeChar).size();
  return length >= 2 && IsAsciiLetter(text.front()) && text.substr(length).starts_with(':');
}

// Paths, and the schemes whose names people type as paths, are escaped before they are parsed.
std::string ToAbsoluteUri(std::string_view text) {
  if (text.starts_with('/') && !text.starts_with("//")) {
    return "file:" + EncodeSymbols(text, kUriSlashes);
  }
  const std::string prefix = ToLowerAscii(text.substr(0, 4));
  if (prefix == "ftp:" || prefix == "smb:") {
    return EncodeSymbols(text, kUriSlashes | kUriQuestionMark | kUriColon | kUriAt | kUriPercent);
  }
  if (HasScheme(text)) return std::string(text);
  return "file:" + EncodeSymbols(text, kUriSlashes | kUriColon);
}

}  // namespace

// Reads a text that ToAbsoluteUri has given, and which therefore begins with a scheme.
class URIParser {
 public:
  URIParser(std::string_view text, Uri& uri) : rest_(text), uri_(uri) {}

  void Parse() {
    uri_.scheme_ = Widen(ToLowerAscii(Take(IsSchemeChar)));
    Skip(":");
    const bool has_authority = Leading(rest_, IsSlash).size() >= 2;
    if (has_authority) {
      rest_.remove_prefix(2);
      ParseAuthority();
    }
    if (!has_authority || (!rest_.empty() && IsSlash(rest_.front()))) {
      uri_.path_ = Decode(Take(IsPathChar));
    }
    if (Skip("?")) uri_.query_ = Decode(Take(IsQueryChar));
    if (Skip("#")) uri_.fragment_ = Decode(Take(IsQueryChar));
    if (!rest_.empty()) {
      throw Error(LINE_TAG, kUriMalformed, TEXT_URI_ERROR_PARSE_INCORRECT_SYMBOL,
                  {{"string", Widen(rest_.substr(0, 1))}});
    }
  }

 private:
  void ParseAuthority() {
    if (rest_.substr(Leading(rest_, IsUserInfoChar).size()).starts_with('@')) {
      uri_.user_name_ = Decode(Take(IsNameChar));
      Take(IsUserInfoChar);  // the password is not kept
      Skip("@");
    }
    uri_.host_ = Decode(ToLowerAscii(TakeHost()));
    if (Skip(":")) {
      const std::string digits(Take(IsAsciiDigit));
      uri_.port_ = static_cast<uint32_t>(std::strtoll(digits.c_str(), nullptr, 10));
    }
  }

  std::string_view TakeHost() {
    if (const size_t length = Ipv4Length(rest_)) return Take(length);
    if (Skip("[]")) return "[]";
    if (rest_.starts_with('[')) Fail(u"expecting ']' after '['");
    return Take(IsNameChar);
  }

  std::string_view Take(size_t length) {
    const std::string_view taken = rest_.substr(0, length);
    rest_.remove_prefix(length);
    return taken;
  }

  std::string_view Take(CharClass belongs) {
    const std::string_view run = Leading(rest_, belongs);
    for (size_t i = 0; i < run.size(); ++i) {
      if (run[i] == '%' && Leading(run.substr(i + 1, 2), IsAsciiHexDigit).size() < 2) {
        Fail(u"expecting two hexadecimal digits after '%'");
      }
    }
    return Take(run.size());
  }

  bool Skip(std::string_view literal) {
    return rest_.starts_with(literal) && !Take(literal.size()).empty();
  }

  [[noreturn]] static void Fail(StringView reason) {
    throw Error(LINE_TAG, kUriMalformed, TEXT_URI_ERROR_PARSE_ERROR, {{"string", reason}});
  }

  std::string_view rest_;
  Uri& uri_;
};

Uri::Uri(StringView text) {
  if (text.empty()) throw Error(LINE_TAG, kUriEmpty, TEXT_URI_ERROR_URI_IS_EMPTY);
  URIParser(ToAbsoluteUri(ConvertToUtf8(text)), *this).Parse();
}

}  // namespace Common
