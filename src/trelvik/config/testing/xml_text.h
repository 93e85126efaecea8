#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "trelvik/config/xml/document.h"
#include "trelvik/core/error.h"

// Documents to and from strings.
namespace TestSupport {

struct ReadResult {
  xml_parser Document;
  bool Complete = false;
  uint32_t Line = 0;
  uint32_t Column = 0;
  Common::ErrorCode FileError;
};

ReadResult ReadXml(std::string_view bytes);

// Throws the file's error.
std::string WriteXml(const xml_parser& document, uint32_t flags);

// A tree at a glance: name{attribute=value}(text|child|text), its texts in UTF-8.
std::string Outline(const xml_parser::tag& tag);

// `depth` elements "a", each inside the one before.
xml_parser NestedDocument(size_t depth);

}  // namespace TestSupport
