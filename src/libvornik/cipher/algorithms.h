// The OpenSSL cipher behind each algorithm number. Any thread may ask.
#pragma once

#include <openssl/evp.h>

#include <cstdint>

// Null if the number has no cipher, or the machine lacks it. An algorithm always gives the same
// pointer, which lives as long as the process.
const EVP_CIPHER* get_cipher(uint32_t ar_id, uint8_t alg);

// For log lines: never null.
const char* algorithm_name(uint8_t alg);
