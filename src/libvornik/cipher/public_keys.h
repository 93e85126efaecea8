// PEM keys, and data keys wrapped under RSA. `ar_encr_engine` describes the operations.
#pragma once

#include "libvornik/cipher_engine.h"

int load_pkey_fn(uint32_t ar_id, ar_encr_pkey** pkey, const char** text, bool is_private,
                 const char* passphrase);
int get_pkey_id_fn(uint32_t ar_id, ar_encr_pkey* pkey, std::span<uint8_t> id);
int wrap_key_pkey_fn(uint32_t ar_id, const ar_encr_key* key, std::vector<uint8_t>* record,
                     ar_encr_pkey* public_key);
int unwrap_key_pkey_fn(uint32_t ar_id, ar_encr_key** key, std::span<const uint8_t> record,
                       ar_encr_pkey* private_key);
void free_pkey_fn(ar_encr_pkey* pkey);
