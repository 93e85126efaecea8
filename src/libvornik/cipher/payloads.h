// Encrypted payloads: a header with the IV, and for GCM the tag, then the cipher text.
// `ar_encr_engine` describes the operations.
#pragma once

#include <cstdint>

#include "libvornik/cipher_engine.h"

uint8_t get_overhead_fn(const ar_encr_key* key);
int encrypt_fn(uint32_t ar_id, ar_encr_key* key, void* to, const void* from, uint32_t size);
int decrypt_fn(uint32_t ar_id, const ar_encr_key* key, void* to, const void* from, uint32_t size);
