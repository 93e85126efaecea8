#include "trelvik/network/certificates/openssl.h"

#include <openssl/pem.h>

namespace Network {

X509Ptr DecodeCertificate(std::span<const uint8_t> der) {
  const uint8_t* cursor = der.data();
  return X509Ptr(d2i_X509(nullptr, &cursor, static_cast<long>(der.size())));
}

KeyPtr DecodePrivateKey(int evp_key_type, std::span<const uint8_t> der) {
  const uint8_t* cursor = der.data();
  return KeyPtr(d2i_PrivateKey(evp_key_type, nullptr, &cursor, static_cast<long>(der.size())));
}

bool WritePrivateKey(BIO& target, const EVP_PKEY& key) {
  return PEM_write_bio_PrivateKey(&target, &key, nullptr, nullptr, 0, nullptr, nullptr) > 0;
}

std::string_view BytesOf(const ASN1_STRING& text) {
  return {reinterpret_cast<const char*>(ASN1_STRING_get0_data(&text)),
          static_cast<size_t>(ASN1_STRING_length(&text))};
}

}  // namespace Network
