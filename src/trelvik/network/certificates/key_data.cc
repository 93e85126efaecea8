#include "trelvik/network/certificates/key_data.h"

#include <openssl/evp.h>

#include <climits>

#include "trelvik/core/error.h"
#include "trelvik/core/secret.h"
#include "trelvik/core/text/format_string.h"
#include "trelvik/core/texts.h"
#include "trelvik/network/errors.h"

namespace Network {
namespace {

struct Algorithm {
  KeyData::KeyType Type;
  int Evp;
};

// Of two types for one identifier, the first is the one we make.
constexpr Algorithm kAlgorithms[] = {
    {KeyData::KeyType::Rsa, EVP_PKEY_RSA}, {KeyData::KeyType::RsaAlternative, EVP_PKEY_RSA},
    {KeyData::KeyType::Dsa, EVP_PKEY_DSA}, {KeyData::KeyType::DsaAlternative, EVP_PKEY_DSA},
    {KeyData::KeyType::Dh, EVP_PKEY_DH},   {KeyData::KeyType::Ec, EVP_PKEY_EC},
};

}  // namespace

std::unique_ptr<KeyData> KeyData::CreateFromRawData(std::span<const uint8_t> bytes, KeyType type) {
  if (bytes.empty()) return nullptr;
  return std::unique_ptr<KeyData>(new KeyData(bytes, type));
}

KeyData::~KeyData() { Common::Wipe(bytes_); }

std::vector<uint8_t> KeyData::Serialize() const {
  const auto type = static_cast<uint32_t>(type_);
  std::vector<uint8_t> stored;
  for (size_t i = 0; i < sizeof type; ++i) {
    stored.push_back(static_cast<uint8_t>(type >> i * CHAR_BIT));
  }
  stored.insert(stored.end(), bytes_.begin(), bytes_.end());
  return stored;
}

int KeyType2EVP(KeyData::KeyType type) {
  for (const Algorithm& algorithm : kAlgorithms) {
    if (algorithm.Type == type) return algorithm.Evp;
  }
  throw Common::Error(LINE_TAG, kUnknownKeyType);
}

KeyData::KeyType EVP2KeyType(int evp_key_type) {
  for (const Algorithm& algorithm : kAlgorithms) {
    if (algorithm.Evp == evp_key_type) return algorithm.Type;
  }
  const char* name = OBJ_nid2ln(evp_key_type);
  throw Common::Error(LINE_TAG, kUnknownKeyType,
                      Core::FormatString(TEXT_NETWORK_KEY_NOT_SUPPORTED, name ? name : ""));
}

}  // namespace Network
