#pragma once

#include <curl/curl.h>

#include <string>
#include <string_view>

namespace Http::Curl {

inline constexpr char kLogChannel[] = "curl";

// The log line for one piece of libcurl's trace; empty when there is nothing to log.
//
// People send this log to their support, so it holds no secret: of bodies it has only the size, and
// authorizations, cookies, users and the addresses of redirects are masked, also where libcurl
// quotes them in its own texts. `redirected` tells that the request goes to such an address.
std::string TraceLine(curl_infotype kind, std::string_view data, bool redirected = false);

}  // namespace Http::Curl
