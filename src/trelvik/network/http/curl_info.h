#pragma once

#include <curl/curl.h>

namespace Http::Curl {

// What libcurl tells of the handle's running or last transfer. The type must be the one that the
// option wants.
template <typename Value>
Value InfoOrZero(CURL* easy, CURLINFO info) {
  Value value{};
  return curl_easy_getinfo(easy, info, &value) == CURLE_OK ? value : Value{};
}

}  // namespace Http::Curl
