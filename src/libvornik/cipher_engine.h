// All cryptography of an archive goes through one table of operations, which the program installs.
// The library brings a table over OpenSSL. docs/encryption-and-notary.md has the formats.
//
// Any thread may call any operation, several at once with one key. None of them yields; those that
// wrap and unwrap keys are slow and belong on a worker.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "platform/export.h"

// Stored in the archive's header and in every wrapped key. GCM detects changed bytes; CBC does not.
enum ar_encr_alg : uint8_t {
  AR_ENCR_NONE = 0,
  AR_ENCR_AES_128_CBC = 1,
  AR_ENCR_AES_192_CBC = 2,
  AR_ENCR_AES_256_CBC = 3,
  AR_ENCR_GOST2015 = 4,  // Needs OpenSSL's "gost" engine on the machine.
  AR_ENCR_AES_128_GCM = 5,
  AR_ENCR_AES_192_GCM = 6,
  AR_ENCR_AES_256_GCM = 7,
  AR_ENCR_UNKNOWN = 255,
};

// Such as "aes-256-gcm"; null for a number that is no algorithm.
TRELVIK_EXPORT const char* archive_encr_alg_get_str(uint8_t alg);
// AR_ENCR_UNKNOWN unless the name is spelled exactly.
TRELVIK_EXPORT uint8_t archive_encr_alg_from_str(std::string_view name);

// A data key in memory.
struct ar_encr_key;
// A public or private key: OpenSSL's EVP_PKEY.
using ar_encr_pkey = struct evp_pkey_st;

// The size of a public key's fingerprint.
inline constexpr uint32_t AR_ENCR_PKEY_ID_SIZE = 32;

// An `int` result is 0 or a length, or an archive code. A failure is logged under `ar_id` and
// leaves null in a `key` or `pkey` that was to be made.
struct ar_encr_engine {
  int (*generate_key)(uint32_t ar_id, ar_encr_key** key, uint8_t alg);
  // The most bytes that `encrypt` adds.
  uint8_t (*get_overhead)(const ar_encr_key* key);

  // The key under a password; gives the record's length.
  int (*wrap_key)(uint32_t ar_id, const ar_encr_key* key, std::vector<uint8_t>* record,
                  const char* password);
  // AR_ERR_PASSWORD_REQUIRED for a wrong password.
  int (*unwrap_key)(uint32_t ar_id, ar_encr_key** key, std::span<const uint8_t> record,
                    const char* password);

  // Both give the bytes written, and `to` does not overlap `from`. `encrypt` needs room for `size`
  // plus the overhead, `decrypt` for `size`. Damage that `decrypt` notices is AR_ERR_CORRUPTED.
  int (*encrypt)(uint32_t ar_id, ar_encr_key* key, void* to, const void* from, uint32_t size);
  int (*decrypt)(uint32_t ar_id, const ar_encr_key* key, void* to, const void* from, uint32_t size);

  bool (*keys_equal)(const ar_encr_key* a, const ar_encr_key* b);
  // Wipes the key. Accepts null.
  void (*free_key)(ar_encr_key* key);

  // Reads the next key of a PEM text and moves `*text` past what it has read, also on failure
  // (AR_ERR_INVALID_PARAMS). `passphrase` may be null; nobody is ever asked for one.
  int (*load_pkey)(uint32_t ar_id, ar_encr_pkey** pkey, const char** text, bool is_private,
                   const char* passphrase);
  // The fingerprint, which a private key shares with its public key; gives its length.
  int (*get_pkey_id)(uint32_t ar_id, ar_encr_pkey* pkey, std::span<uint8_t> id);
  // The key under an RSA public key; gives the record's length.
  int (*wrap_key_pkey)(uint32_t ar_id, const ar_encr_key* key, std::vector<uint8_t>* record,
                       ar_encr_pkey* public_key);
  // AR_ERR_PASSWORD_REQUIRED if the private key does not fit.
  int (*unwrap_key_pkey)(uint32_t ar_id, ar_encr_key** key, std::span<const uint8_t> record,
                         ar_encr_pkey* private_key);
  // Accepts null.
  void (*free_pkey)(ar_encr_pkey* pkey);
};

TRELVIK_EXPORT const ar_encr_engine* get_openssl_engine();

// From now on the whole process wraps keys under passwords with 2^`exponent` rounds, 10 to 24. A
// wrapped key remembers its own. Default: 18. Each step more doubles what a guess costs, and each
// opening. Lower it for tests alone.
TRELVIK_EXPORT void archive_set_pbkdf2_iter_log2(int exponent);
