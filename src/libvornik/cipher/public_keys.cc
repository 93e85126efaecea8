#include "libvornik/cipher/public_keys.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>

#include <cstring>

#include "libvornik/cipher/algorithms.h"
#include "libvornik/cipher/keys.h"
#include "libvornik/error.h"

namespace {

constexpr uint8_t PKEY_FORMAT = 2;
constexpr int PKEY_ALG_AT = 1;
constexpr unsigned PKEY_HEADER_SIZE = 4;

using pkey_context = std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)>;

// A context that `init` has set up and that pads with OAEP; null after a failure, which is logged.
pkey_context oaep_context(uint32_t ar_id, const char* operation, EVP_PKEY* pkey,
                          int (*init)(EVP_PKEY_CTX*), const char* init_name) {
  pkey_context context(EVP_PKEY_CTX_new(pkey, nullptr), EVP_PKEY_CTX_free);
  const char* failed_step = nullptr;
  if (context == nullptr) {
    failed_step = "EVP_PKEY_CTX_new";
  } else if (init(context.get()) <= 0) {
    failed_step = init_name;
  } else if (EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING) <= 0) {
    failed_step = "EVP_PKEY_CTX_set_rsa_padding";
  } else {
    return context;
  }
  cipher_failure(AR_ERR_INTERNAL, ar_id, "%s: %s failed", operation, failed_step);
  context.reset();
  return context;
}

// Takes the place of OpenSSL's own callback, which would ask on the terminal.
int hand_over_passphrase(char* to, int room, int /*writing*/, void* passphrase) {
  if (passphrase == nullptr) return -1;
  const std::size_t size = std::strlen(static_cast<const char*>(passphrase));
  if (size > static_cast<std::size_t>(room)) return -1;
  std::memcpy(to, passphrase, size);
  return static_cast<int>(size);
}

// The text up to the end of the first block whose last line ends in `label_end`. OpenSSL passes
// over blocks that it cannot use; shown a whole list, it would leave out a key without a word.
std::string_view through_first_block(std::string_view text, std::string_view label_end) {
  for (std::size_t end = 0; (end = text.find("-----END ", end)) != text.npos;) {
    const std::size_t start = end;
    end = std::min(text.find('\n', start), text.size() - 1) + 1;
    if (text.substr(start, end - start).find(label_end) != text.npos) return text.substr(0, end);
  }
  return text;
}

}  // namespace

int load_pkey_fn(uint32_t ar_id, ar_encr_pkey** pkey, const char** text, bool is_private,
                 const char* passphrase) {
  *pkey = nullptr;
  const std::string_view block =
      through_first_block(*text, is_private ? "PRIVATE KEY-----" : "KEY-----");
  const std::unique_ptr<BIO, decltype(&BIO_free)> source(
      BIO_new_mem_buf(block.data(), static_cast<int>(block.size())), BIO_free);
  if (source == nullptr) {
    return cipher_failure(AR_ERR_INTERNAL, ar_id, "load_pkey: BIO_new_mem_buf failed");
  }
  const auto read = is_private ? PEM_read_bio_PrivateKey : PEM_read_bio_PUBKEY;
  *pkey = read(source.get(), nullptr, hand_over_passphrase, const_cast<char*>(passphrase));
  *text += block.size() - BIO_ctrl_pending(source.get());
  if (*pkey == nullptr) {
    return cipher_failure(AR_ERR_INVALID_PARAMS, ar_id, "load_pkey: %s failed",
                          is_private ? "PEM_read_bio_PrivateKey" : "PEM_read_bio_PUBKEY");
  }
  ERR_clear_error();  // Of the decoders that were tried in vain.
  return 0;
}

int get_pkey_id_fn(uint32_t ar_id, ar_encr_pkey* pkey, std::span<uint8_t> id) {
  if (id.size() < AR_ENCR_PKEY_ID_SIZE) {
    return cipher_failure(AR_ERR_INVALID_PARAMS, ar_id,
                          "get_pkey_id: Invalid buf_sz %zu: must be at least %u", id.size(),
                          AR_ENCR_PKEY_ID_SIZE);
  }
  uint8_t* der = nullptr;
  const int size = i2d_PUBKEY(pkey, &der);
  if (size <= 0) return cipher_failure(AR_ERR_INTERNAL, ar_id, "get_pkey_id: i2d_PUBKEY failed");
  const int digested = EVP_Digest(der, size, id.data(), nullptr, EVP_sha256(), nullptr);
  OPENSSL_free(der);
  if (digested != 1)
    return cipher_failure(AR_ERR_INTERNAL, ar_id, "get_pkey_id: EVP_Digest failed");
  return AR_ENCR_PKEY_ID_SIZE;
}

int wrap_key_pkey_fn(uint32_t ar_id, const ar_encr_key* key, std::vector<uint8_t>* record,
                     ar_encr_pkey* public_key) {
  const pkey_context context = oaep_context(ar_id, "wrap_key_pkey", public_key,
                                            EVP_PKEY_encrypt_init, "EVP_PKEY_encrypt_init");
  if (context == nullptr) return AR_ERR_INTERNAL;

  std::vector<uint8_t> made = {PKEY_FORMAT, key->alg, 0, 0};
  std::size_t size = 0;
  const auto encrypt_to = [&](uint8_t* to) {
    return EVP_PKEY_encrypt(context.get(), to, &size, key->bytes.data(), key->bytes.size()) > 0;
  };
  const bool measured = encrypt_to(nullptr);
  if (measured) made.resize(PKEY_HEADER_SIZE + size);
  if (!measured || !encrypt_to(made.data() + PKEY_HEADER_SIZE)) {
    return cipher_failure(AR_ERR_INTERNAL, ar_id, "wrap_key_pkey: EVP_PKEY_encrypt failed");
  }
  made.resize(PKEY_HEADER_SIZE + size);
  *record = std::move(made);
  return record->size();
}

int unwrap_key_pkey_fn(uint32_t ar_id, ar_encr_key** key, std::span<const uint8_t> record,
                       ar_encr_pkey* private_key) {
  *key = nullptr;
  if (!record.empty() && record[0] != PKEY_FORMAT) {
    return cipher_failure(AR_ERR_INTERNAL, ar_id, "unwrap_key_pkey: Unsupported format %u",
                          record[0]);
  }
  if (record.size() < PKEY_HEADER_SIZE) {
    return cipher_failure(AR_ERR_CORRUPTED, ar_id,
                          "unwrap_key_pkey: Invalid buf_sz %zu: must be at least %u", record.size(),
                          PKEY_HEADER_SIZE);
  }
  const uint8_t alg = record[PKEY_ALG_AT];
  const EVP_CIPHER* cipher = get_cipher(ar_id, alg);
  if (cipher == nullptr) {
    return cipher_failure(AR_ERR_INTERNAL, ar_id, "unwrap_key_pkey: Unsupported encr alg %u %s",
                          alg, algorithm_name(alg));
  }
  const pkey_context context = oaep_context(ar_id, "unwrap_key_pkey", private_key,
                                            EVP_PKEY_decrypt_init, "EVP_PKEY_decrypt_init");
  if (context == nullptr) return AR_ERR_INTERNAL;

  const std::span wrapped = record.subspan(PKEY_HEADER_SIZE);
  std::size_t size = 0;
  const auto decrypt_to = [&](uint8_t* to) {
    return EVP_PKEY_decrypt(context.get(), to, &size, wrapped.data(), wrapped.size()) > 0;
  };
  if (!decrypt_to(nullptr)) {
    return cipher_failure(AR_ERR_PASSWORD_REQUIRED, ar_id,
                          "unwrap_key_pkey: EVP_PKEY_decrypt(null) failed");
  }
  secret_bytes plain(size);
  if (!decrypt_to(plain.data()) || static_cast<int>(size) != EVP_CIPHER_get_key_length(cipher)) {
    return cipher_failure(AR_ERR_PASSWORD_REQUIRED, ar_id,
                          "unwrap_key_pkey: EVP_PKEY_decrypt failed");
  }
  return restore_key(ar_id, "unwrap_key_pkey", key, cipher, alg, plain);
}

void free_pkey_fn(ar_encr_pkey* pkey) { EVP_PKEY_free(pkey); }
