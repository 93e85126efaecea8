#include "trelvik/network/http/url.h"

#include <curl/curl.h>

#include <memory>
#include <utility>

#include "trelvik/network/http/errors.h"

namespace Http::Curl {

std::string Escape(std::string_view text) {
  // To libcurl a length of 0 means "up to the first zero".
  if (text.empty()) return {};
  const std::unique_ptr<char, decltype(&curl_free)> escaped(
      curl_easy_escape(nullptr, text.data(), static_cast<int>(text.size())), curl_free);
  if (!escaped) throw Common::Error(LINE_TAG, kCannotEscape, "Failed to escape url string");
  return escaped.get();
}

std::string ComposeUrl(std::string_view base, std::string_view path, const QueryParameters& query) {
  std::string url(base);
  if (!base.empty() && !path.empty()) {
    if (!base.ends_with('/')) url += '/';
    if (path.starts_with('/')) path.remove_prefix(1);
  }
  url += path;

  char separator = '?';
  for (const auto& [name, value] : query) {
    url += std::exchange(separator, '&') + Escape(name) + '=' + Escape(value);
  }
  return url;
}

}  // namespace Http::Curl
