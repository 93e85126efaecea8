#pragma once

#include "trelvik/core/text/string.h"

namespace Common {

// A login. An empty user name means no authentication. Every copy wipes its password when it ends
// or is assigned to.
struct Credentials {
  Credentials() = default;
  Credentials(StringView user_name, StringView password)
      : UserName(user_name), Password(password) {}
  Credentials(const Credentials&) = default;
  Credentials& operator=(const Credentials& other);
  ~Credentials();

  bool operator==(const Credentials&) const = default;

  String UserName;
  String Password;
};

}  // namespace Common
