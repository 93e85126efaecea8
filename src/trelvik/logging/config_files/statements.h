#pragma once

#include "trelvik/config/xml/document.h"

namespace Logging {

// Carries out one child of a configuration file's <logging> element. One that is unknown or lacks
// an attribute does nothing, and a refusal by the manager is not reported.
void ApplyStatement(const xml_parser::tag& element);

}  // namespace Logging
