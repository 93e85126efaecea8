#include "libvornik/cipher/keys.h"

#include <openssl/rand.h>

#include <algorithm>

#include "libvornik/cipher/algorithms.h"
#include "libvornik/error.h"

namespace {

// Gives a key that has its bytes a start for its nonces, and hands it to the caller.
int finish_key(uint32_t ar_id, const char* operation, std::unique_ptr<ar_encr_key> made,
               ar_encr_key** key) {
  if (made->is_gcm()) {
    uint64_t words[2];
    if (RAND_bytes(reinterpret_cast<uint8_t*>(words), sizeof words) != 1) {
      return cipher_failure(AR_ERR_INTERNAL, ar_id, "%s: RAND_bytes failed", operation);
    }
    made->nonce_counter = words[0];
    made->nonce_fixed = words[1];
  }
  *key = made.release();
  return 0;
}

}  // namespace

int restore_key(uint32_t ar_id, const char* operation, ar_encr_key** key, const EVP_CIPHER* cipher,
                uint8_t alg, const secret_bytes& bytes) {
  auto made = std::make_unique<ar_encr_key>(cipher, alg);
  std::copy_n(bytes.data(), made->bytes.size(), made->bytes.data());
  return finish_key(ar_id, operation, std::move(made), key);
}

int generate_key_fn(uint32_t ar_id, ar_encr_key** key, uint8_t alg) {
  *key = nullptr;
  const EVP_CIPHER* cipher = get_cipher(ar_id, alg);
  if (cipher == nullptr) {
    return cipher_failure(AR_ERR_INTERNAL, ar_id, "generate_key: Unsupported encr alg %u (%s)", alg,
                          algorithm_name(alg));
  }
  const auto failed = [&](const char* step) {
    return cipher_failure(AR_ERR_INTERNAL, ar_id, "generate_key: %s failed (alg %s)", step,
                          algorithm_name(alg));
  };
  const cipher_context context = new_cipher_context();
  if (EVP_EncryptInit_ex(context.get(), cipher, nullptr, nullptr, nullptr) != 1) {
    return failed("EVP_EncryptInit_ex");
  }
  auto made = std::make_unique<ar_encr_key>(cipher, alg);
  if (EVP_CIPHER_CTX_rand_key(context.get(), made->bytes.data()) <= 0) {
    return failed("EVP_CIPHER_CTX_rand_key");
  }
  return finish_key(ar_id, "generate_key", std::move(made), key);
}

bool keys_equal_fn(const ar_encr_key* a, const ar_encr_key* b) {
  return a->cipher == b->cipher &&
         CRYPTO_memcmp(a->bytes.data(), b->bytes.data(), a->bytes.size()) == 0;
}

void free_key_fn(ar_encr_key* key) { delete key; }
