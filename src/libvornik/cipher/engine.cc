#include "libvornik/cipher/keys.h"
#include "libvornik/cipher/passwords.h"
#include "libvornik/cipher/payloads.h"
#include "libvornik/cipher/public_keys.h"
#include "libvornik/cipher_engine.h"

const ar_encr_engine* get_openssl_engine() {
  static constexpr ar_encr_engine openssl_engine = {
      .generate_key = generate_key_fn,
      .get_overhead = get_overhead_fn,
      .wrap_key = wrap_key_fn,
      .unwrap_key = unwrap_key_fn,
      .encrypt = encrypt_fn,
      .decrypt = decrypt_fn,
      .keys_equal = keys_equal_fn,
      .free_key = free_key_fn,
      .load_pkey = load_pkey_fn,
      .get_pkey_id = get_pkey_id_fn,
      .wrap_key_pkey = wrap_key_pkey_fn,
      .unwrap_key_pkey = unwrap_key_pkey_fn,
      .free_pkey = free_pkey_fn,
  };
  return &openssl_engine;
}
