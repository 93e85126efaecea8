#pragma once

#include <openssl/bio.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

// OpenSSL's objects with owners, and their DER form.
namespace Network {

struct OpenSslDeleter {
  void operator()(BIO* bio) const { BIO_free(bio); }
  void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
  void operator()(X509* certificate) const { X509_free(certificate); }
  void operator()(X509_REQ* request) const { X509_REQ_free(request); }
  void operator()(char* memory) const { OPENSSL_free(memory); }
  void operator()(uint8_t* memory) const { OPENSSL_free(memory); }
};

template <typename Object>
using OpenSslPtr = std::unique_ptr<Object, OpenSslDeleter>;

using BioPtr = OpenSslPtr<BIO>;
using KeyPtr = OpenSslPtr<EVP_PKEY>;
using X509Ptr = OpenSslPtr<X509>;

// Null, with the reason in OpenSSL's error queue, when the bytes do not begin with such an object.
X509Ptr DecodeCertificate(std::span<const uint8_t> der);
KeyPtr DecodePrivateKey(int evp_key_type, std::span<const uint8_t> der);

// Writes the key as PEM, unencrypted; false when that fails.
bool WritePrivateKey(BIO& target, const EVP_PKEY& key);

// The content of a string or a time, which may hold zero bytes.
std::string_view BytesOf(const ASN1_STRING& text);

// The bytes that one of the i2d functions makes of an object; empty when it fails.
template <typename Object>
std::vector<uint8_t> EncodeDer(int (*encode)(const Object*, uint8_t**), const Object& object) {
  const int size = encode(&object, nullptr);
  if (size <= 0) return {};
  std::vector<uint8_t> der(size);
  uint8_t* cursor = der.data();
  if (encode(&object, &cursor) != size) return {};
  return der;
}

}  // namespace Network
