// What the operations of the engine share in their use of OpenSSL.
#pragma once

#include <openssl/evp.h>

#include <cstdint>
#include <memory>
#include <vector>

using cipher_context = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;
cipher_context new_cipher_context();

// Room for key material, wiped when it goes.
class secret_bytes {
 public:
  explicit secret_bytes(std::size_t size) : bytes_(size) {}
  secret_bytes(const secret_bytes&) = delete;
  secret_bytes& operator=(const secret_bytes&) = delete;
  ~secret_bytes() { OPENSSL_cleanse(bytes_.data(), bytes_.size()); }

  uint8_t* data() { return bytes_.data(); }
  const uint8_t* data() const { return bytes_.data(); }
  std::size_t size() const { return bytes_.size(); }

 private:
  std::vector<uint8_t> bytes_;
};

// Logs a failure, empties the thread's queue of OpenSSL errors, and gives `code`. What is left in
// that queue would be taken for the failure of the thread's next TLS call.
[[gnu::format(printf, 3, 4)]] int cipher_failure(int code, uint32_t ar_id, const char* format, ...);
