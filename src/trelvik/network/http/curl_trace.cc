#include "trelvik/network/http/curl_trace.h"

#include <algorithm>

#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/control_characters.h"
#include "trelvik/network/sockets/host_text.h"

namespace Http::Curl {
namespace {

constexpr size_t kNotFound = std::string_view::npos;
constexpr std::string_view kMask = "***";

// The rest of a line is secret after any of these. The first two also match Proxy-Authorization and
// Set-Cookie; the next two are how libcurl tells of its cookie store. A user's name may hold the
// password, where both were written as one, and the address of a redirect a token.
constexpr std::string_view kSecretMarks[] = {
    "authorization:", "cookie:",   "added cookie", "replaced cookie",
    "with user",      "location:", "to this url:", ":path:"};

std::string MaskMarkedSecret(std::string_view line) {
  const std::string lower = Common::ToLowerAscii(line);
  size_t secret = kNotFound;
  for (const std::string_view mark : kSecretMarks) {
    if (const size_t at = lower.find(mark); at != kNotFound) {
      secret = std::min(secret, at + mark.size());
    }
  }
  if (secret == kNotFound) return std::string(line);

  std::string masked = std::string(line.substr(0, secret)).append(" ").append(kMask);
  // As in "h2h3 [cookie: ***]".
  if (masked.find('[') != kNotFound && line.ends_with(']')) masked += ']';
  return masked;
}

// The rest of a header that was folded. Its name is gone, so it may be any.
bool IsHeaderFragment(std::string_view line) {
  if (line.empty()) return false;
  if (line.front() == ' ' || line.front() == '\t') return true;
  return line.find(':') == kNotFound && line.find("HTTP/") == kNotFound;
}

std::string MaskHeaderLine(std::string_view line) {
  return IsHeaderFragment(line) ? std::string(kMask) : MaskMarkedSecret(line);
}

// A head that does not go out at once is traced in pieces, and each but the first may begin in the
// middle of a secret.
std::string WithoutLeadingFragment(std::string_view piece) {
  const std::string_view first = piece.substr(0, piece.find("\r\n"));
  const bool is_request_line =
      first.ends_with(" HTTP/1.0") || first.ends_with(" HTTP/1.1") || first.ends_with(" HTTP/2");
  if (is_request_line || first.empty()) return std::string(piece);
  return std::string(kMask).append(piece.substr(first.size()));
}

using LineMasker = std::string (*)(std::string_view line);

std::string MaskEachLine(std::string_view text, LineMasker mask) {
  std::string masked;
  while (!text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    const size_t length = text.substr(0, end).ends_with('\r') ? end - 1 : end;
    masked.append(Common::ReplaceControlCharacters(mask(text.substr(0, length)), "\t"))
        .append(text.substr(length, end + 1 - length));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return masked;
}

std::string_view WithoutTrailingSeparators(std::string_view text) {
  const size_t last = text.find_last_not_of(" \t\r\n:");
  if (last != kNotFound) return text.substr(0, last + 1);
  return text.find(':') != kNotFound ? text : std::string_view();
}

std::string TextLine(std::string_view caption, std::string_view data, LineMasker mask) {
  const std::string masked = MaskEachLine(data, mask);
  const std::string_view text = WithoutTrailingSeparators(masked);
  return text.empty() ? std::string() : std::string(caption).append(text);
}

std::string SizeLine(std::string_view caption, std::string_view data) {
  return std::string(caption) + std::to_string(data.size()) + " bytes";
}

}  // namespace

std::string TraceLine(curl_infotype kind, std::string_view data, bool redirected) {
  switch (kind) {
    case CURLINFO_TEXT:
      return TextLine("== Info: ", Network::WithoutUsers(data), MaskMarkedSecret);
    case CURLINFO_HEADER_IN:
      return TextLine("<= Recv header: ", data, MaskHeaderLine);
    case CURLINFO_HEADER_OUT:
      if (redirected) return SizeLine("=> Send header: ", data);
      return TextLine("=> Send header: ", WithoutLeadingFragment(data), MaskHeaderLine);
    case CURLINFO_DATA_IN:
      return SizeLine("<= Recv data: ", data);
    case CURLINFO_DATA_OUT:
      return SizeLine("=> Send data: ", data);
    case CURLINFO_SSL_DATA_IN:
      return SizeLine("<= Recv SSL data: ", data);
    case CURLINFO_SSL_DATA_OUT:
      return SizeLine("=> Send SSL data: ", data);
    default:
      return {};
  }
}

}  // namespace Http::Curl
