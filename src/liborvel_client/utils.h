// Small tools that the library shares with its callers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/export.h"

// The size of a SHA-256 digest, the only kind by which a certificate can be pinned.
inline constexpr size_t kOrvelDigestSize = 32;

TRELVIK_EXPORT uint64_t orvel_k33_hash(std::string_view text);

TRELVIK_EXPORT bool orvel_is_zero_mem(const void* data, size_t size);

// Reads 64 hexadecimal digits, ignoring every ':'. -KIV_ERR_INVALID_PARAMS for any other text or
// size.
TRELVIK_EXPORT int orvel_cert_digest_hex2bin(std::string_view hex, void* digest, size_t size);

// Writes "0A:1B:…". -KIV_ERR_INVALID_PARAMS, and an empty text, for a size other than
// kOrvelDigestSize.
TRELVIK_EXPORT int orvel_cert_digest_bin2hex(const void* digest, size_t size, std::string* hex);
