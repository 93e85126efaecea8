#pragma once

#include "trelvik/core/line_tag.h"
#include "trelvik/network/http/transport.h"

namespace Sorn {

// Throws the error (errors.h) for a status above 399, with the caller's tag. A 401 is explained by
// its JSON body: one that is not JSON gives kJsonParseError, one of another shape
// kUnexpectedResponse.
void CheckCode(const Http::TransportResult& result, Common::LineTag tag);

}  // namespace Sorn
