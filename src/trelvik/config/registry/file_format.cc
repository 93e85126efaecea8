#include "trelvik/config/registry/file_format.h"

#include <set>
#include <utility>

#include "trelvik/core/text/letter_case.h"
#include "trelvik/file/file_error.h"
#include "trelvik/file/memory_file.h"

namespace Common::Registry {
namespace {

XmlTag& AppendNamedTag(XmlTag& parent, std::string_view element, StringView name) {
  XmlTag& child = parent.appendTag(std::string(element));
  child.setString(ATTR_NAME, String(name));
  return child;
}

// Keeps the entries that a reader finds by name: of those with one name, the first.
void RemoveRepeatedEntries(XmlTag& key) {
  std::set<std::pair<std::string, String>> found;
  std::erase_if(key.Children, [&](const std::unique_ptr<XmlTag>& child) {
    const bool counts = child->Name == TAG_VALUE || child->Name == TAG_KEY;
    return counts && child->Attributes.contains(ATTR_NAME) &&
           !found.emplace(child->Name, UpperCased(child->getString(ATTR_NAME))).second;
  });
  // What stands between the entries means nothing; an entry's own data comes before them all.
  key.Text.resize(key.Children.size() + 1);
  for (const auto& child : key.Children) RemoveRepeatedEntries(*child);
}

}  // namespace

std::unique_ptr<XmlTag> CreateRegKeyRootXmlTag(StringView name) {
  auto root = std::make_unique<XmlTag>(std::string(TAG_ROOT));
  root->setString(ATTR_NAME, String(name));
  return root;
}

XmlTag& CreateRegKeyXmlTag(XmlTag& parent, StringView name) {
  return AppendNamedTag(parent, TAG_KEY, name);
}

XmlTag& CreateRegValueXmlTag(XmlTag& parent, StringView name) {
  return AppendNamedTag(parent, TAG_VALUE, name);
}

String GetRegValueTypeNameFromXmlTag(const XmlTag& value) { return value.getString(ATTR_TYPE); }

Error LoadXmlData(ri_file& file, std::unique_ptr<XmlTag>& root) {
  file.Rewind();
  xml_parser document;
  uint32_t line = 0, column = 0;
  if (document.read(&file, line, column) && document.Root) {
    root = std::move(document.Root);
    RemoveRepeatedEntries(*root);
    return Success;
  }
  // Binary XML that is cut short leaves "end of file".
  const Error error = file.TakeError();
  if (error && error.Code() != kFileEof) return error;
  return FileError(LINE_TAG, kFileCorrupted, {{"line", line}, {"column", column}});
}

Error StoreXmlData(std::unique_ptr<XmlTag> root, o_file& file) {
  const xml_parser document{std::move(root)};
  const std::unique_ptr<MemoryFile> text = CreateMemoryFile();
  document.write(text.get(), xml_parser::kIndent | xml_parser::kByteOrderMark);
  if (text->HasError()) return text->TakeError();
  file.Write(text->GetData(), text->Size());
  file.Flush();
  return file.TakeError();
}

}  // namespace Common::Registry
