#include "trelvik/config/xml/text_reader.h"

namespace Xml {
namespace {

constexpr std::string_view XML_SPACE_NAME = "xml:space";
constexpr Common::StringView XML_SPACE_VALUE = u"preserve";

bool ParseTag(xml_parser::tag& tag, xml_scanner& scanner, bool preserve, size_t depth);

void AppendTexts(Common::String& out, xml_scanner& scanner) {
  for (; scanner.token() == Token::kText; scanner.next()) out += scanner.text();
}

bool ParseAttributes(xml_parser::tag& tag, xml_scanner& scanner) {
  while (scanner.token() == Token::kAttributeName) {
    const std::string name = scanner.name();
    if (tag.Attributes.contains(name)) return false;
    scanner.next();
    if (scanner.token() != Token::kValueStart) return false;
    scanner.next();
    AppendTexts(tag.Attributes[name].Value, scanner);
  }
  return true;
}

// From the first token of the content up to the end tag.
bool ParseContent(xml_parser::tag& tag, xml_scanner& scanner, bool preserve, size_t depth) {
  AppendTexts(tag.Text.back(), scanner);
  while (scanner.token() == Token::kStartTag) {
    if (depth == xml_parser::kMaxDepth) return false;
    if (!ParseTag(tag.appendTag(scanner.name()), scanner, preserve, depth + 1)) return false;
    // The token right behind a child is still scanned with the child's setting.
    scanner.next();
    scanner.set_preserve(preserve);
    AppendTexts(tag.Text.back(), scanner);
  }
  return scanner.token() == Token::kEndTag && scanner.name() == tag.Name;
}

// From the element's start tag up to the token that closes it.
bool ParseTag(xml_parser::tag& tag, xml_scanner& scanner, bool preserve, size_t depth) {
  scanner.next();
  if (!ParseAttributes(tag, scanner)) return false;
  preserve = preserve || tag.getString(XML_SPACE_NAME) == XML_SPACE_VALUE;
  scanner.set_preserve(preserve);

  if (scanner.token() == Token::kEmptyClose) return true;
  if (scanner.token() != Token::kTagClose) return false;
  scanner.next();
  if (!ParseContent(tag, scanner, preserve, depth)) return false;
  scanner.next();
  return scanner.token() == Token::kTagClose;
}

}  // namespace

bool ParseDocument(xml_parser& document, xml_scanner& scanner) {
  if (scanner.token() != Token::kStartTag) return false;
  document.Root = std::make_unique<xml_parser::tag>(scanner.name());
  if (!ParseTag(*document.Root, scanner, /*preserve=*/false, /*depth=*/1)) return false;
  // Whatever the root preserves, the line break behind it is no text.
  scanner.set_preserve(false);
  scanner.next();
  return scanner.token() == Token::kEnd;
}

}  // namespace Xml
