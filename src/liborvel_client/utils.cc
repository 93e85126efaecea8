#include "liborvel_client/utils.h"

#include <openssl/crypto.h>

#include <cstring>

#include "libkiv_io/checksum.h"
#include "libkiv_io/coroutine.h"
#include "libkiv_io/format.h"
#include "libkiv_io/log.h"

namespace {

bool has_digest_size(size_t size) {
  if (size == kOrvelDigestSize) return true;
  kiv_co_log(KIV_LOG_ERROR, "unexpected digest len: expected %zu, got %zu", kOrvelDigestSize, size);
  return false;
}

}  // namespace

uint64_t orvel_k33_hash(std::string_view text) { return k33_hash(text); }

bool orvel_is_zero_mem(const void* data, size_t size) {
  const auto* bytes = static_cast<const unsigned char*>(data);
  // The first byte is zero, and every byte equals its neighbour.
  return size == 0 || (bytes[0] == 0 && std::memcmp(bytes, bytes + 1, size - 1) == 0);
}

int orvel_cert_digest_hex2bin(std::string_view hex, void* digest, size_t size) {
  if (!has_digest_size(size)) return -KIV_ERR_INVALID_PARAMS;
  auto* bytes = static_cast<unsigned char*>(digest);
  size_t digits = 0;
  for (const char symbol : hex) {
    if (symbol == ':') continue;
    const int nibble = OPENSSL_hexchar2int(symbol);
    if (nibble < 0) {
      kiv_co_log(KIV_LOG_ERROR, "unexpected symbol '%c' in digest", symbol);
      return -KIV_ERR_INVALID_PARAMS;
    }
    if (digits == 2 * size) {
      kiv_co_log(KIV_LOG_ERROR, "digest length is more than %zu bytes", size);
      return -KIV_ERR_INVALID_PARAMS;
    }
    unsigned char& byte = bytes[digits / 2];
    byte = digits++ % 2 == 0 ? nibble << 4 : byte | nibble;
  }
  if (digits < 2 * size) {
    kiv_co_log(KIV_LOG_ERROR, "digest length is less than %zu bytes", size);
    return -KIV_ERR_INVALID_PARAMS;
  }
  return 0;
}

int orvel_cert_digest_bin2hex(const void* digest, size_t size, std::string* hex) {
  hex->clear();
  if (!has_digest_size(size)) return -KIV_ERR_INVALID_PARAMS;
  const auto* bytes = static_cast<const unsigned char*>(digest);
  for (size_t i = 0; i < size; ++i) *hex += kiv_format("%s%02X", i == 0 ? "" : ":", bytes[i]);
  return 0;
}
