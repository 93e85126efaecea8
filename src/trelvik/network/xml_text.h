#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "trelvik/config/xml/document.h"
#include "trelvik/core/error_code.h"

// XML as the account server and the registration server exchange it: whole documents in memory.
namespace Network {

// The text as the content of an element.
std::string XmlEscape(std::string_view text);

// The root of a document; never null. One that is malformed or too long throws an error with the
// caller's code; its text tells where the damage is.
std::unique_ptr<xml_parser::tag> ParseXml(std::string_view text, Common::ErrorCode malformed);

// The element's text up to its first child, in UTF-8.
std::string TextOf(const xml_parser::tag& element);

}  // namespace Network
