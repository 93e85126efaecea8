#include "trelvik/config/credentials/credentials.h"

#include "trelvik/core/secret.h"

namespace Common {

Credentials& Credentials::operator=(const Credentials& other) {
  if (this != &other) {
    Wipe(Password);
    UserName = other.UserName;
    Password = other.Password;
  }
  return *this;
}

Credentials::~Credentials() { Wipe(Password); }

}  // namespace Common
