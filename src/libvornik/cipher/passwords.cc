#include "libvornik/cipher/passwords.h"

#include <openssl/rand.h>

#include <atomic>

#include "libkiv_io/bug.h"
#include "libvornik/cipher/algorithms.h"
#include "libvornik/cipher/keys.h"
#include "libvornik/error.h"

namespace {

constexpr uint8_t PASSWORD_FORMAT = 1;
constexpr int PASSWORD_ALG_AT = 1;
constexpr int EXPONENT_AT = 2;
constexpr int SALT_AT = 4;
constexpr int SALT_SIZE = 16;
constexpr unsigned PASSWORD_HEADER_SIZE = SALT_AT + SALT_SIZE;

constexpr int MIN_EXPONENT = 10;
constexpr int MAX_EXPONENT = 24;
std::atomic<int> pbkdf2_exponent = 18;

enum class direction { decrypt = 0, encrypt = 1 };

// Runs `from` through the cipher that the password and the record's header give. `to` has room for
// a block more than `from`. Gives the bytes written.
int password_cipher(uint32_t ar_id, direction way, const uint8_t* header, const char* password,
                    uint8_t* to, std::span<const uint8_t> from) {
  const auto failed = [&](const char* step, int code = AR_ERR_INTERNAL) {
    return cipher_failure(code, ar_id, "wrap_key: %s failed on %s", step,
                          way == direction::encrypt ? "encrypt" : "decrypt");
  };
  secret_bytes derived(32);
  if (PKCS5_PBKDF2_HMAC(password, -1, header + SALT_AT, SALT_SIZE, 1 << header[EXPONENT_AT],
                        EVP_sha256(), derived.size(), derived.data()) != 1) {
    return failed("PKCS5_PBKDF2_HMAC");
  }
  // The salt makes each derived key unique, so the IV need not be.
  constexpr uint8_t ZERO_IV[EVP_MAX_IV_LENGTH] = {};
  const cipher_context context = new_cipher_context();
  if (EVP_CipherInit_ex(context.get(), get_cipher(ar_id, AR_ENCR_AES_256_CBC), nullptr,
                        derived.data(), ZERO_IV, static_cast<int>(way)) != 1) {
    return failed("EVP_CipherInit_ex");
  }
  int body = 0;
  int tail = 0;
  if (EVP_CipherUpdate(context.get(), to, &body, from.data(), from.size()) != 1) {
    return failed("EVP_CipherUpdate");
  }
  if (EVP_CipherFinal_ex(context.get(), to + body, &tail) != 1) {
    return failed("EVP_CipherFinal_ex",
                  way == direction::decrypt ? AR_ERR_PASSWORD_REQUIRED : AR_ERR_INTERNAL);
  }
  return body + tail;
}

int check_header(uint32_t ar_id, std::span<const uint8_t> record) {
  if (!record.empty() && record[0] != PASSWORD_FORMAT) {
    return cipher_failure(AR_ERR_INTERNAL, ar_id, "unwrap_key: Unsupported key format %u",
                          record[0]);
  }
  if (record.size() < PASSWORD_HEADER_SIZE) {
    return cipher_failure(AR_ERR_CORRUPTED, ar_id,
                          "unwrap_key: Invalid key size %zu: must be at least %u", record.size(),
                          PASSWORD_HEADER_SIZE);
  }
  if (record[EXPONENT_AT] < MIN_EXPONENT || record[EXPONENT_AT] > MAX_EXPONENT) {
    return cipher_failure(
        AR_ERR_CORRUPTED, ar_id,
        "unwrap_key: Invalid number of PBKDF2 iterations %u: must be in range [%u - %u]",
        record[EXPONENT_AT], MIN_EXPONENT, MAX_EXPONENT);
  }
  return 0;
}

}  // namespace

void archive_set_pbkdf2_iter_log2(int exponent) {
  KIV_ASSERT(exponent >= MIN_EXPONENT && exponent <= MAX_EXPONENT);
  pbkdf2_exponent = exponent;
}

int wrap_key_fn(uint32_t ar_id, const ar_encr_key* key, std::vector<uint8_t>* record,
                const char* password) {
  std::vector<uint8_t> made(PASSWORD_HEADER_SIZE + key->bytes.size() + EVP_MAX_BLOCK_LENGTH);
  made[0] = PASSWORD_FORMAT;
  made[PASSWORD_ALG_AT] = key->alg;
  made[EXPONENT_AT] = pbkdf2_exponent;
  if (RAND_bytes(&made[SALT_AT], SALT_SIZE) != 1) {
    return cipher_failure(AR_ERR_INTERNAL, ar_id, "wrap_key: RAND_bytes failed");
  }
  const int size =
      password_cipher(ar_id, direction::encrypt, made.data(), password, &made[PASSWORD_HEADER_SIZE],
                      {key->bytes.data(), key->bytes.size()});
  if (size < 0) return size;
  made.resize(PASSWORD_HEADER_SIZE + size);
  *record = std::move(made);
  return record->size();
}

int unwrap_key_fn(uint32_t ar_id, ar_encr_key** key, std::span<const uint8_t> record,
                  const char* password) {
  *key = nullptr;
  if (const int error = check_header(ar_id, record)) return error;
  const uint8_t alg = record[PASSWORD_ALG_AT];
  const EVP_CIPHER* cipher = get_cipher(ar_id, alg);
  if (cipher == nullptr) {
    return cipher_failure(AR_ERR_INTERNAL, ar_id, "unwrap_key: Unsupported encr alg %u (%s)", alg,
                          algorithm_name(alg));
  }
  const std::span wrapped = record.subspan(PASSWORD_HEADER_SIZE);
  secret_bytes plain(wrapped.size() + EVP_MAX_BLOCK_LENGTH);
  const int size =
      password_cipher(ar_id, direction::decrypt, record.data(), password, plain.data(), wrapped);
  if (size < 0) return size;
  if (size != EVP_CIPHER_get_key_length(cipher)) {
    return cipher_failure(AR_ERR_PASSWORD_REQUIRED, ar_id,
                          "unwrap_key: Invalid wrapped key size %d: must be %d", size,
                          EVP_CIPHER_get_key_length(cipher));
  }
  return restore_key(ar_id, "unwrap_key", key, cipher, alg, plain);
}
