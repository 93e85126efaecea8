#include "trelvik/config/testing/xml_text.h"

#include "trelvik/core/text/utf8.h"
#include "trelvik/file/memory_file.h"

namespace TestSupport {

ReadResult ReadXml(std::string_view bytes) {
  const auto file = CreateMemoryFile();
  file->Write(bytes.data(), bytes.size());
  file->Rewind();
  ReadResult result;
  result.Complete = result.Document.read(file.get(), result.Line, result.Column);
  result.FileError = file->last_error.Code();
  return result;
}

std::string WriteXml(const xml_parser& document, uint32_t flags) {
  const auto file = CreateMemoryFile();
  document.write(file.get(), flags);
  Common::ThrowIfFailed(file->last_error);
  return std::string(std::string_view(static_cast<const char*>(file->GetData()), file->Size()));
}

std::string Outline(const xml_parser::tag& tag) {
  std::string outline = tag.Name;
  for (const auto& [name, attribute] : tag.Attributes) {
    outline += '{' + name + '=' + Common::ConvertToUtf8(attribute.Value) + '}';
  }
  outline += '(' + Common::ConvertToUtf8(tag.Text.front());
  for (size_t i = 0; i < tag.Children.size(); ++i) {
    outline += '|' + Outline(*tag.Children[i]) + '|' + Common::ConvertToUtf8(tag.Text.at(i + 1));
  }
  return outline + ')';
}

xml_parser NestedDocument(size_t depth) {
  xml_parser document{std::make_unique<xml_parser::tag>("a")};
  for (xml_parser::tag* tag = document.Root.get(); depth > 1; --depth) tag = &tag->appendTag("a");
  return document;
}

}  // namespace TestSupport
