#include "trelvik/network/http/header_line.h"

#include <algorithm>

#include "trelvik/core/text/ascii.h"

namespace Http {
namespace {

bool IsSameName(std::string_view one, std::string_view other) {
  return Common::ToLowerAscii(one) == Common::ToLowerAscii(other);
}

std::string_view TrimHeaderValue(std::string_view value) {
  const size_t last = value.find_last_not_of(" \t\r\n");
  if (last == std::string_view::npos) return {};
  const size_t first = value.find_first_not_of(' ');
  return value.substr(first, last + 1 - first);
}

}  // namespace

void StoreHeaderLine(std::string_view line, HeaderMap& headers) {
  const size_t colon = line.find(':');
  if (colon == std::string_view::npos) return;
  const std::string_view name = line.substr(0, colon);
  const std::string_view value = TrimHeaderValue(line.substr(colon + 1));
  // HTTP/2 has only lower-case names.
  if (IsSameName(name, kSetCookieHeader)) {
    headers[kSetCookieHeader].append(value).push_back(';');
  } else {
    headers[std::string(name)].append(value);
  }
}

bool HasHeader(const HeaderMap& headers, std::string_view name) {
  return std::any_of(headers.begin(), headers.end(),
                     [name](const auto& header) { return IsSameName(header.first, name); });
}

}  // namespace Http
