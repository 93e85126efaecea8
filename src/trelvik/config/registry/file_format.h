#pragma once

#include <memory>
#include <string_view>

#include "trelvik/config/xml/document.h"
#include "trelvik/core/error.h"

class ri_file;

// The elements of a registry file (docs/registry.md).
namespace Common::Registry {

using XmlTag = xml_parser::tag;

inline constexpr std::string_view TAG_ROOT = "registry";
inline constexpr std::string_view TAG_KEY = "key";
inline constexpr std::string_view TAG_VALUE = "value";
inline constexpr std::string_view ATTR_NAME = "name";
inline constexpr std::string_view ATTR_TYPE = "type";

// An empty document for the key of that name.
std::unique_ptr<XmlTag> CreateRegKeyRootXmlTag(StringView name);

// Each appends an empty element to `parent`.
XmlTag& CreateRegKeyXmlTag(XmlTag& parent, StringView name);
XmlTag& CreateRegValueXmlTag(XmlTag& parent, StringView name);

// Empty when the element names no type.
String GetRegValueTypeNameFromXmlTag(const XmlTag& value);

// Parses the file from its start. Of a key's values, and of its subkeys, no two have the same name,
// letter case aside: the first counts. kFileCorrupted when it was read and holds no document; any
// other error says nothing about its content.
Error LoadXmlData(ri_file& file, std::unique_ptr<XmlTag>& root);

// Writes the document into an empty file, in one piece, and flushes it.
Error StoreXmlData(std::unique_ptr<XmlTag> root, o_file& file);

}  // namespace Common::Registry
