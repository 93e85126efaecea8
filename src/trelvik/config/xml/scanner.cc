#include "trelvik/config/xml/scanner.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <utility>

#include "trelvik/config/xml/binary_format.h"
#include "trelvik/config/xml/characters.h"
#include "trelvik/core/text/ascii.h"

namespace Xml {
namespace {

constexpr std::string_view kCDataStart = "<![CDATA[";
constexpr std::string_view kDocumentTypeStart = "<!DOCTYPE";

constexpr std::pair<std::string_view, char16_t> kEntities[] = {
    {"&amp;", u'&'}, {"&apos;", u'\''}, {"&gt;", u'>'}, {"&lt;", u'<'}, {"&quot;", u'"'}};

bool IsSpace(int c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }
bool IsNameStart(int c) { return Common::IsAsciiLetter(c) || c == '_' || c == ':'; }
bool IsNameCharacter(int c) {
  return IsNameStart(c) || Common::IsAsciiDigit(c) || c == '-' || c == '.';
}
bool IsPlainText(int c) { return c > ' ' && c != '&' && c != '<'; }

void AppendCodePoint(Common::String& text, UChar32 c) {
  if (U_IS_BMP(c)) {
    text += static_cast<char16_t>(c);
  } else {
    text += {U16_LEAD(c), U16_TRAIL(c)};
  }
}

}  // namespace

xml_scanner::xml_scanner(i_file& source) : input_(source) {
  if (input_.Skip(kBinaryMagic)) {
    token_ = Token::kBinaryMarker;
    return;
  }
  input_.Skip(kByteOrderMark);
  next();
}

void xml_scanner::next() {
  if (token_ == Token::kEnd) return;
  Step step;
  while (!step) {
    position_ = input_.position();
    step = ScanStep();
  }
  token_ = *step;
}

xml_scanner::Step xml_scanner::ScanStep() {
  const int c = input_.Peek();
  if (c == TextInput::kEnd) return Token::kEnd;
  if (c < ' ' && !IsSpace(c)) return Token::kError;
  switch (state_) {
    case State::kContent:
      return ScanContent();
    case State::kCData:
      return ScanCData();
    case State::kTag:
      return ScanTag();
    case State::kValue:
      return ScanValue();
    case State::kComment:
      return SkipUntil("-->");
    case State::kProcessingInstruction:
      return SkipUntil("?>");
    case State::kDocumentType:
      return c == '[' ? Token::kError : SkipUntil(">");
  }
  return Token::kError;
}

xml_scanner::Step xml_scanner::ScanContent() {
  const int c = input_.Peek();
  if (IsSpace(c)) return preserve_ ? ScanText(IsSpace) : SkipSpace();
  if (c == '&') return ScanReference();
  if (c == '<') return ScanMarkup();
  return ScanText(IsPlainText);
}

xml_scanner::Step xml_scanner::ScanMarkup() {
  if (input_.Peek(1) == '/' && IsNameStart(input_.Peek(2))) {
    input_.Advance(2);
    ScanName();
    return Enter(State::kTag, Space::kNone, Token::kEndTag);
  }
  if (input_.Skip("<!--")) return Enter(State::kComment, space_);
  if (input_.Skip("<?")) return Enter(State::kProcessingInstruction, space_);
  if (input_.LooksAt(kDocumentTypeStart) && IsSpace(input_.Peek(kDocumentTypeStart.size()))) {
    input_.Advance(kDocumentTypeStart.size());
    return Enter(State::kDocumentType, space_);
  }

  if (!IsNameStart(input_.Peek(1)) && !input_.LooksAt(kCDataStart)) return Token::kError;
  if (space_ == Space::kPending) {
    StartText();
    return Token::kText;
  }
  if (input_.Skip(kCDataStart)) return Enter(State::kCData, Space::kNone);
  input_.Advance();
  ScanName();
  return Enter(State::kTag, Space::kDropped, Token::kStartTag);
}

xml_scanner::Step xml_scanner::ScanTag() {
  if (IsSpace(input_.Peek())) {
    input_.Advance();
    return {};
  }
  if (input_.Skip("/>")) return Enter(State::kContent, Space::kNone, Token::kEmptyClose);
  if (input_.Skip(">")) return Enter(State::kContent, space_, Token::kTagClose);
  if (IsNameStart(input_.Peek())) {
    ScanName();
    return Token::kAttributeName;
  }
  if (!input_.Skip("=")) return Token::kError;
  while (IsSpace(input_.Peek())) input_.Advance();
  quote_ = input_.Peek();
  if (quote_ != '"' && quote_ != '\'') return Token::kError;
  input_.Advance();
  return Enter(State::kValue, Space::kDropped, Token::kValueStart);
}

xml_scanner::Step xml_scanner::ScanValue() {
  const int c = input_.Peek();
  if (c == quote_) {
    input_.Advance();
    return Enter(State::kTag, Space::kDropped);
  }
  if (IsSpace(c)) return SkipSpace();
  if (c == '&') return ScanReference();
  if (c == '<') return Token::kError;
  return ScanText([this](int byte) { return IsPlainText(byte) && byte != quote_; });
}

xml_scanner::Step xml_scanner::ScanCData() {
  if (input_.Skip("\r")) return {};
  if (input_.Skip("]]>")) {
    StartText();
    return Enter(State::kContent, Space::kNone, Token::kText);
  }
  return ScanText([](int byte) { return byte >= ' ' && byte != ']'; });
}

xml_scanner::Step xml_scanner::SkipUntil(std::string_view terminator) {
  if (input_.Skip(terminator)) return Enter(State::kContent, space_);
  input_.Advance();
  return {};
}

xml_scanner::Step xml_scanner::SkipSpace() {
  input_.Advance();
  if (space_ == Space::kNone) space_ = Space::kPending;
  return {};
}

xml_scanner::Step xml_scanner::Enter(State state, Space space, Step result) {
  state_ = state;
  space_ = space;
  return result;
}

Token xml_scanner::ScanReference() {
  StartText();
  for (const auto& [entity, character] : kEntities) {
    if (input_.Skip(entity)) {
      text_ += character;
      return Token::kText;
    }
  }
  if (input_.Skip("&#x")) return ScanCharacterReference(16);
  if (input_.Skip("&#")) return ScanCharacterReference(10);
  return Token::kError;
}

Token xml_scanner::ScanCharacterReference(int base) {
  UChar32 value = 0;
  do {
    const unsigned digit = Common::AsciiDigitValue(input_.Peek());
    if (std::cmp_greater_equal(digit, base)) return Token::kError;
    value = value * base + static_cast<int>(digit);
    if (value > UCHAR_MAX_VALUE) return Token::kError;
    input_.Advance();
  } while (!input_.Skip(";"));
  AppendCodePoint(text_, value);
  return Token::kText;
}

// Takes the character at the cursor, and those after it whose first byte `belongs` to the run.
template <typename Predicate>
Token xml_scanner::ScanText(Predicate belongs) {
  StartText();
  do {
    if (!DecodeCharacter()) {
      position_ = input_.position();
      return Token::kError;
    }
  } while (belongs(input_.Peek()));
  return Token::kText;
}

bool xml_scanner::DecodeCharacter() {
  uint8_t bytes[U8_MAX_LENGTH] = {};
  int32_t available = 0;
  do {
    bytes[available] = static_cast<uint8_t>(input_.Peek(available));
  } while (++available < U8_MAX_LENGTH && U8_IS_TRAIL(input_.Peek(available)));

  int32_t length = 0;
  UChar32 c = 0;
  U8_NEXT(bytes, length, available, c);  // Negative for anything but a shortest form.
  if (!IsLiteral(c)) return false;
  AppendCodePoint(text_, c);
  input_.Advance(length);
  return true;
}

void xml_scanner::ScanName() {
  name_.clear();
  for (; IsNameCharacter(input_.Peek()); input_.Advance()) {
    name_ += static_cast<char>(input_.Peek());
  }
}

void xml_scanner::StartText() {
  text_.assign(space_ == Space::kPending ? 1 : 0, u' ');
  space_ = Space::kNone;
}

}  // namespace Xml
