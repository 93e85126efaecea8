// Data keys in memory. `ar_encr_engine` describes the operations.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "libvornik/cipher/openssl.h"

struct ar_encr_key {
  ar_encr_key(const EVP_CIPHER* its_cipher, uint8_t its_alg)
      : cipher(its_cipher), alg(its_alg), bytes(EVP_CIPHER_get_key_length(its_cipher)) {}

  bool is_gcm() const { return EVP_CIPHER_get_mode(cipher) == EVP_CIPH_GCM_MODE; }

  const EVP_CIPHER* const cipher;
  const uint8_t alg;
  secret_bytes bytes;
  // The two halves of a GCM nonce. They start at random whenever the key comes into memory, so
  // that no state has to outlive a process.
  std::atomic<uint64_t> nonce_counter = 0;
  uint64_t nonce_fixed = 0;
};

// Makes the key whose bytes, as many as the cipher takes, have just been unwrapped by `operation`.
int restore_key(uint32_t ar_id, const char* operation, ar_encr_key** key, const EVP_CIPHER* cipher,
                uint8_t alg, const secret_bytes& bytes);

int generate_key_fn(uint32_t ar_id, ar_encr_key** key, uint8_t alg);
bool keys_equal_fn(const ar_encr_key* a, const ar_encr_key* b);
void free_key_fn(ar_encr_key* key);
