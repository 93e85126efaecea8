#pragma once

#include <memory>
#include <string_view>

#include "trelvik/config/resources/module.h"

// Named strings in an XML file of a resource module.
namespace ResourceApi {

// One such file, in the current language. Several threads may use it at once.
class XmlHandle;

void CloseXml(XmlHandle* xml);

struct XmlCloser {
  void operator()(XmlHandle* xml) const { CloseXml(xml); }
};
using XmlPtr = std::unique_ptr<XmlHandle, XmlCloser>;

// Null when the file is missing or damaged, or has no root element. The module must outlive the
// handle.
XmlPtr OpenXml(ModuleHandle* module, std::string_view name);

// The string of that name, valid until the handle is closed. Null for a null handle; a name that
// the file does not have is an assertion, and null too.
const char16_t* GetXmlString(XmlHandle* xml, std::string_view id);

}  // namespace ResourceApi
