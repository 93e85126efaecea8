#include "trelvik/network/xml_text.h"

#include "trelvik/core/text/format_string.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/file/memory_file.h"
#include "trelvik/network/document_size.h"

namespace Network {
namespace {

std::string_view ReferenceFor(char character) {
  switch (character) {
    case '&':
      return "&amp;";
    case '<':
      return "&lt;";
    case '>':
      return "&gt;";
    case '\r':  // A reader would turn it into a line feed.
      return "&#13;";
    default:
      return {};
  }
}

}  // namespace

std::string XmlEscape(std::string_view text) {
  std::string escaped;
  for (const char& character : text) {
    const std::string_view reference = ReferenceFor(character);
    escaped += reference.empty() ? std::string_view(&character, 1) : reference;
  }
  return escaped;
}

std::unique_ptr<xml_parser::tag> ParseXml(std::string_view text, Common::ErrorCode malformed) {
  if (text.size() > kMaxDocumentSize) {
    throw Common::Error(LINE_TAG, malformed, "The XML document is too long.");
  }
  const std::unique_ptr<Common::MemoryFile> file = CreateMemoryFile();
  file->Write(text.data(), text.size());
  file->Rewind();

  xml_parser document;
  uint32_t line = 0;
  uint32_t column = 0;
  if (!document.read(file.get(), line, column)) {
    Common::ThrowIfFailed(file->TakeError());
    throw Common::Error(
        LINE_TAG, malformed,
        Core::FormatString("XML parsing error: line: {0}, column: {1}\n", line, column));
  }
  if (!document.Root) throw Common::Error(LINE_TAG, malformed, "Can't get XML root tag!");
  return std::move(document.Root);
}

std::string TextOf(const xml_parser::tag& element) {
  return Common::ConvertToUtf8(element.Text.front());
}

}  // namespace Network
