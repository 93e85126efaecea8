#pragma once

#include <string>

namespace Common {

// A login. An empty user name means no authentication. Every copy wipes its password when it ends
// or is assigned to.
struct Credentials {
  Credentials() = default;
  Credentials(std::u16string_view user_name, std::u16string_view password)
      : UserName(user_name), Password(password) {}
  Credentials(const Credentials&) = default;
  Credentials& operator=(const Credentials& other);
  ~Credentials();

  bool operator==(const Credentials&) const = default;

  std::u16string UserName;
  std::u16string Password;
};

}  // namespace Common
