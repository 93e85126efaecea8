#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "trelvik/config/xml/text_input.h"
#include "trelvik/core/text/string.h"

namespace Xml {

enum class Token {
  kEnd,
  kError,
  kStartTag,       // '<' and a name
  kTagClose,       // '>'
  kEmptyClose,     // "/>"
  kEndTag,         // "</" and a name
  kAttributeName,  // a name inside a start tag
  kValueStart,     // '=' and the opening quote; the closing quote makes no token
  kText,           // a piece of content or of an attribute's value, possibly empty
  kBinaryMarker,   // the document is binary, and the file stands right behind its magic
};

// Cuts text XML into tokens. It decodes UTF-8, resolves references, normalises white space, and
// skips comments, processing instructions and the document type.
class xml_scanner {
 public:
  // Scans the first token.
  explicit xml_scanner(i_file& source);

  // Scans the next token; after kEnd it does nothing.
  void next();

  Token token() const { return token_; }
  const std::string& name() const { return name_; }
  const Common::String& text() const { return text_; }

  // Where the token begins or, for invalid UTF-8, where that does.
  Position position() const { return position_; }

  // Whether the tokens to come keep the white space of content as it is.
  void set_preserve(bool preserve) { preserve_ = preserve; }

 private:
  enum class State {
    kContent,
    kCData,
    kTag,
    kValue,
    kComment,
    kProcessingInstruction,
    kDocumentType,
  };

  // What becomes of white space in text.
  enum class Space {
    kNone,     // none has been seen since the last text
    kPending,  // it stands for one space, if more content follows
    kDropped,  // no content precedes it
  };

  // One step of scanning; none when it consumed input without completing a token.
  using Step = std::optional<Token>;

  Step ScanStep();
  Step ScanContent();
  Step ScanMarkup();
  Step ScanTag();
  Step ScanValue();
  Step ScanCData();
  Step SkipUntil(std::string_view terminator);
  Step SkipSpace();
  Step Enter(State state, Space space, Step result = {});

  Token ScanReference();
  Token ScanCharacterReference(int base);
  template <typename Predicate>
  Token ScanText(Predicate belongs);
  bool DecodeCharacter();
  void ScanName();
  void StartText();

  TextInput input_;
  State state_ = State::kContent;
  Space space_ = Space::kDropped;
  int quote_ = '"';  // ends the value being scanned
  bool preserve_ = false;

  Token token_ = Token::kError;
  Position position_;
  std::string name_;
  Common::String text_;
};

}  // namespace Xml
