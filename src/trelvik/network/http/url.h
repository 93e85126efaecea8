#pragma once

#include <string>
#include <string_view>

#include "trelvik/network/http/transport.h"

namespace Http::Curl {

// Percent-encodes every byte but letters, digits and "-._~". Throws kCannotEscape.
std::string Escape(std::string_view text);

// Base and path with one '/' at the seam, and the encoded query.
std::string ComposeUrl(std::string_view base, std::string_view path, const QueryParameters& query);

}  // namespace Http::Curl
