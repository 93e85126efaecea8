#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "trelvik/core/non_copyable.h"

namespace Network {

// A private key in DER, with its algorithm. It never changes, and is wiped when it ends.
class KeyData : Common::NonCopyable {
 public:
  // The numbers are stored. The alternative ones are read, but never made.
  enum class KeyType : uint32_t {
    Rsa = 1,
    RsaAlternative = 2,
    Dsa = 3,
    DsaAlternative = 4,
    Dh = 5,
    Ec = 6,
  };

  // Null for no bytes. Neither argument is checked.
  static std::unique_ptr<KeyData> CreateFromRawData(std::span<const uint8_t> bytes, KeyType type);

  ~KeyData();

  // In the traditional form of the algorithm, as i2d_PrivateKey writes it.
  std::span<const uint8_t> GetData() const { return bytes_; }
  KeyType GetAlgorithm() const { return type_; }

  // The stored form: the type as four bytes, little-endian, then the data.
  std::vector<uint8_t> Serialize() const;

 private:
  KeyData(std::span<const uint8_t> bytes, KeyType type)
      : bytes_(bytes.begin(), bytes.end()), type_(type) {}

  std::vector<uint8_t> bytes_;
  KeyType type_;
};

// Between key types and OpenSSL's EVP_PKEY_ identifiers. Both throw kUnknownKeyType.
int KeyType2EVP(KeyData::KeyType type);
KeyData::KeyType EVP2KeyType(int evp_key_type);

}  // namespace Network
