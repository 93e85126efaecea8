#include "libvornik/cipher/payloads.h"

#include <openssl/rand.h>

#include <climits>

#include "libkiv_io/bug.h"
#include "libvornik/cipher/keys.h"
#include "libvornik/error.h"

namespace {

constexpr int GCM_NONCE_SIZE = 16;
constexpr int GCM_TAG_SIZE = 16;
// OpenSSL counts in `int`, and so do the results.
constexpr uint32_t MAX_PAYLOAD_SIZE = INT_MAX - UINT8_MAX;

int header_size(const ar_encr_key& key) {
  return key.is_gcm() ? GCM_NONCE_SIZE + GCM_TAG_SIZE : EVP_CIPHER_get_iv_length(key.cipher);
}

void store_little_endian(uint8_t* to, uint64_t value) {
  for (int i = 0; i < 8; ++i) to[i] = static_cast<uint8_t>(value >> (8 * i));
}

bool set_nonce_size(EVP_CIPHER_CTX* context) {
  return EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_SET_IVLEN, GCM_NONCE_SIZE, nullptr) > 0;
}

}  // namespace

uint8_t get_overhead_fn(const ar_encr_key* key) {
  return header_size(*key) + (key->is_gcm() ? 0 : EVP_CIPHER_get_block_size(key->cipher));
}

int encrypt_fn(uint32_t ar_id, ar_encr_key* key, void* to, const void* from, uint32_t size) {
  KIV_ASSERT(size <= MAX_PAYLOAD_SIZE);
  const auto failed = [&](const char* step) {
    return cipher_failure(AR_ERR_INTERNAL, ar_id, "encrypt: %s failed", step);
  };
  auto* const header = static_cast<uint8_t*>(to);
  uint8_t* const text = header + header_size(*key);
  const cipher_context owner = new_cipher_context();
  EVP_CIPHER_CTX* const context = owner.get();

  if (EVP_EncryptInit_ex(context, key->cipher, nullptr, key->bytes.data(), nullptr) != 1) {
    return failed("EVP_EncryptInit_ex");
  }
  if (key->is_gcm()) {
    if (!set_nonce_size(context)) return failed("EVP_CTRL_GCM_SET_IVLEN");
    store_little_endian(header, key->nonce_counter.fetch_add(1));
    store_little_endian(header + 8, key->nonce_fixed);
  } else if (RAND_bytes(header, header_size(*key)) != 1) {
    return failed("RAND_bytes");
  }
  if (EVP_EncryptInit_ex(context, nullptr, nullptr, nullptr, header) != 1) {
    return failed("EVP_EncryptInit_ex");
  }

  int body = 0;
  int tail = 0;
  if (EVP_EncryptUpdate(context, text, &body, static_cast<const uint8_t*>(from), size) != 1) {
    return failed("EVP_EncryptUpdate");
  }
  if (EVP_EncryptFinal_ex(context, text + body, &tail) != 1) return failed("EVP_EncryptFinal_ex");
  if (key->is_gcm() && EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_GET_TAG, GCM_TAG_SIZE,
                                           header + GCM_NONCE_SIZE) <= 0) {
    return failed("EVP_CTRL_GCM_GET_TAG");
  }
  return header_size(*key) + body + tail;
}

int decrypt_fn(uint32_t ar_id, const ar_encr_key* key, void* to, const void* from, uint32_t size) {
  KIV_ASSERT(size <= INT_MAX);
  const auto failed = [&](const char* step, int code = AR_ERR_INTERNAL) {
    return cipher_failure(code, ar_id, "decrypt: %s failed", step);
  };
  const auto* const header = static_cast<const uint8_t*>(from);
  const int text_size = static_cast<int>(size) - header_size(*key);
  if (text_size <= 0) {
    return cipher_failure(AR_ERR_CORRUPTED, ar_id, "decrypt: src_size %u is less then %s length %d",
                          size, key->is_gcm() ? "iv+tag" : "iv", header_size(*key));
  }
  const cipher_context owner = new_cipher_context();
  EVP_CIPHER_CTX* const context = owner.get();

  if (EVP_DecryptInit_ex(context, key->cipher, nullptr, key->bytes.data(), nullptr) != 1) {
    return failed("EVP_DecryptInit_ex");
  }
  if (key->is_gcm()) {
    if (!set_nonce_size(context)) return failed("EVP_CTRL_GCM_SET_IVLEN");
    if (EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_SET_TAG, GCM_TAG_SIZE,
                            const_cast<uint8_t*>(header) + GCM_NONCE_SIZE) <= 0) {
      return failed("EVP_CTRL_GCM_SET_TAG");
    }
  }
  if (EVP_DecryptInit_ex(context, nullptr, nullptr, nullptr, header) != 1) {
    return failed("EVP_DecryptInit_ex");
  }

  auto* const plain = static_cast<uint8_t*>(to);
  int body = 0;
  int tail = 0;
  if (EVP_DecryptUpdate(context, plain, &body, header + header_size(*key), text_size) != 1) {
    return failed("EVP_DecryptUpdate");
  }
  if (EVP_DecryptFinal_ex(context, plain + body, &tail) != 1) {
    return failed("EVP_DecryptFinal_ex", AR_ERR_CORRUPTED);
  }
  KIV_ASSERT(body + tail <= text_size);
  return body + tail;
}
