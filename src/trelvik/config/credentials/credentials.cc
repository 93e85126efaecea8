#include "trelvik/config/credentials/credentials.h"

#include <openssl/crypto.h>

namespace Common {
namespace {

void Wipe(std::u16string& secret) {
  OPENSSL_cleanse(secret.data(), secret.size() * sizeof(char16_t));
}

}  // namespace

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
