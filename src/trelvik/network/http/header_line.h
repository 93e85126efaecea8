#pragma once

#include <string_view>

#include "trelvik/network/http/transport.h"

namespace Http {

// Adds one line of a response's head to `headers`, as TransportResult::Headers describes. The
// status line and the empty line add nothing.
void StoreHeaderLine(std::string_view line, HeaderMap& headers);

// Whether there is a header of that name, in whatever letter case.
bool HasHeader(const HeaderMap& headers, std::string_view name);

}  // namespace Http
