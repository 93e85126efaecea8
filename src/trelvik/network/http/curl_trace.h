#pragma once

#include <curl/curl.h>

#include <string>
#include <string_view>

namespace Http::Curl {

inline constexpr char kLogChannel[] = "curl";

// The log line for one piece of libcurl's trace; empty when there is nothing to log.
//
// People send this log to their support, so it holds no secret: of bodies it has only the size, and
// authorizations and cookies are masked, also where libcurl quotes them in its own texts.
std::string TraceLine(curl_infotype kind, std::string_view data);

}  // namespace Http::Curl
