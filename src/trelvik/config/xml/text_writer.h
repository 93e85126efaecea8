#pragma once

#include <cstdint>

#include "trelvik/config/xml/document.h"

namespace Xml {

// Writes a whole text document with the flags of xml_parser::write. The caller has checked its
// depth; failures are left in the file.
void WriteText(const xml_parser::tag& root, o_file& file, uint32_t flags);

}  // namespace Xml
