// The GOST cipher comes from an OpenSSL engine, and engines are deprecated. The provider of the
// same package is no substitute: it reports success for a random key that it never wrote.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "libvornik/cipher/algorithms.h"

#include <openssl/engine.h>
#include <openssl/err.h>

#include <array>
#include <mutex>

#include "libkiv_io/log.h"
#include "libvornik/cipher_engine.h"

namespace {

// By algorithm number. OpenSSL knows the AES ciphers under the same names.
constexpr std::array NAMES = {"none",     "aes-128-cbc", "aes-192-cbc", "aes-256-cbc",
                              "gost2015", "aes-128-gcm", "aes-192-gcm", "aes-256-gcm"};

constexpr char GOST_ENGINE[] = "gost";
constexpr char GOST_CIPHER[] = "grasshopper-cbc";
constexpr char GOST_CIPHER_SINCE_OPENSSL_3[] = "kuznyechik-cbc";

const EVP_CIPHER* find_gost_cipher() {
  const EVP_CIPHER* cipher = EVP_get_cipherbyname(GOST_CIPHER);
  return cipher != nullptr ? cipher : EVP_get_cipherbyname(GOST_CIPHER_SINCE_OPENSSL_3);
}

const EVP_CIPHER* load_gost_cipher(uint32_t ar_id) {
  if (const EVP_CIPHER* cipher = find_gost_cipher()) return cipher;
  ENGINE_load_builtin_engines();
  ENGINE* engine = ENGINE_by_id(GOST_ENGINE);
  if (engine == nullptr) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: get_cipher_by_name: Failed to load %s engine", ar_id,
            GOST_ENGINE);
    return nullptr;
  }
  ENGINE_free(engine);  // OpenSSL's list of engines keeps it loaded.
  const EVP_CIPHER* cipher = find_gost_cipher();
  if (cipher == nullptr) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: get_cipher_by_name: Failed to get %s cipher", ar_id,
            GOST_CIPHER);
  }
  return cipher;
}

}  // namespace

const EVP_CIPHER* get_cipher(uint32_t ar_id, uint8_t alg) {
  static std::mutex mutex;
  static std::array<const EVP_CIPHER*, NAMES.size()> ciphers;

  if (alg == AR_ENCR_NONE || alg >= ciphers.size()) return nullptr;
  const std::lock_guard guard(mutex);
  if (ciphers[alg] == nullptr) {
    ciphers[alg] = alg == AR_ENCR_GOST2015 ? load_gost_cipher(ar_id)
                                           : EVP_CIPHER_fetch(nullptr, NAMES[alg], nullptr);
    ERR_clear_error();
  }
  return ciphers[alg];
}

const char* algorithm_name(uint8_t alg) { return alg < NAMES.size() ? NAMES[alg] : "unknown"; }

const char* archive_encr_alg_get_str(uint8_t alg) {
  return alg < NAMES.size() ? NAMES[alg] : nullptr;
}

uint8_t archive_encr_alg_from_str(std::string_view name) {
  for (uint8_t alg = 0; alg < NAMES.size(); ++alg) {
    if (name == NAMES[alg]) return alg;
  }
  return AR_ENCR_UNKNOWN;
}
