#pragma once

#include "trelvik/config/xml/document.h"
#include "trelvik/config/xml/scanner.h"

namespace Xml {

// Builds the root of `document` from a scanner that stands on its first token. False unless the
// tokens are exactly one complete element; the scanner then stands on the one that does not fit.
bool ParseDocument(xml_parser& document, xml_scanner& scanner);

}  // namespace Xml
