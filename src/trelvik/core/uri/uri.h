#pragma once

#include <cstdint>

#include "trelvik/core/error_code.h"
#include "trelvik/core/text/string.h"

namespace Common {

inline constexpr ErrorCode kUriEmpty{0x260001};
inline constexpr ErrorCode kUriMalformed{0x260002};

// An absolute URI or a file path, taken apart and percent-decoded. A text without a scheme becomes
// a "file" URI, and two leading slashes or backslashes make its first segment the host.
//
// The grammar is that of RFC 3986, except that: '\' counts as '/'; blanks, '|' and non-ASCII text
// need no escape; a scheme has at least two characters; a host that begins with an IPv4 address
// ends there; and there are no IPv6 literals.
class Uri {
 public:
  static constexpr uint32_t kNoPort = 0xFFFFFFFF;

  // Throws kUriEmpty, kUriMalformed or kUriNotUtf8.
  explicit Uri(StringView text);

  // Scheme and host come in lower case.
  const String& Scheme() const { return scheme_; }
  const String& Host() const { return host_; }
  // kNoPort without a ':' behind the host, 0 with nothing behind the ':'. Not limited to 16 bits.
  uint32_t Port() const { return port_; }
  const String& Path() const { return path_; }

 private:
  friend class URIParser;

  String scheme_;
  String user_name_;
  String host_;
  uint32_t port_ = kNoPort;
  String path_;
  String query_;
  String fragment_;
};

}  // namespace Common
