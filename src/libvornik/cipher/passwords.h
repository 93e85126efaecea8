// Data keys wrapped under a password. `ar_encr_engine` describes the operations.
#pragma once

#include "libvornik/cipher_engine.h"

int wrap_key_fn(uint32_t ar_id, const ar_encr_key* key, std::vector<uint8_t>* record,
                const char* password);
int unwrap_key_fn(uint32_t ar_id, ar_encr_key** key, std::span<const uint8_t> record,
                  const char* password);
