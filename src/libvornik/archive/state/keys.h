// An archive's algorithm, and the data keys that are open in memory. encryption.h has what a
// program does with them; the key map stores them wrapped.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "libkiv_io/locks.h"
#include "libvornik/archive/format/header.h"
#include "libvornik/encryption.h"

// Encrypts the maps, and is the one that passwords open.
inline constexpr uint32_t AR_FIRST_KEY = 1;

// A data key with the engine that it belongs to. Any thread may use it.
class ar_data_key {
 public:
  // Takes the key over.
  ar_data_key(uint32_t ar_id, const ar_encr_engine& engine, ar_encr_key* key)
      : ar_id_(ar_id), engine_(engine), key_(key, engine.free_key) {}

  const ar_encr_engine& engine() const { return engine_; }
  const ar_encr_key* get() const { return key_.get(); }
  uint32_t overhead() const { return engine_.get_overhead(key_.get()); }
  int encrypt(void* to, const void* from, uint32_t size) const {
    return engine_.encrypt(ar_id_, key_.get(), to, from, size);
  }
  int decrypt(void* to, const void* from, uint32_t size) const {
    return engine_.decrypt(ar_id_, key_.get(), to, from, size);
  }

 private:
  const uint32_t ar_id_;
  const ar_encr_engine& engine_;
  const std::unique_ptr<ar_encr_key, void (*)(ar_encr_key*)> key_;
};
using ar_key_ref = std::shared_ptr<const ar_data_key>;

using ar_pkey_id = std::array<uint8_t, AR_ENCR_PKEY_ID_SIZE>;

// A public or private key, and its fingerprint.
struct ar_named_pkey {
  std::shared_ptr<ar_encr_pkey> key;
  ar_pkey_id id{};
};

// The member `keys` of an archive.
class ar_keys {
 public:
  explicit ar_keys(archive& ar) : ar_(ar) {}
  ar_keys(const ar_keys&) = delete;
  ar_keys& operator=(const ar_keys&) = delete;

  ar_hdr_keys save() const;
  // AR_ERR_CORRUPTED for an unknown algorithm, or one without a key.
  int load(const ar_hdr_keys& stored);

  uint8_t alg() const { return alg_; }
  // The key that new segments get; 0 without an algorithm.
  uint32_t current_id() const { return current_id_; }
  const ar_encr_engine* engine() const { return engine_; }
  bool any_open() const { return !ring_.empty(); }
  bool password_pending() const { return pending_ != nullptr; }
  // Whether this archive object has made a key for public keys. It makes only one.
  bool rotated() const { return rotated_; }

  // The key if it is open, else null. Never waits.
  ar_key_ref find(uint32_t id) const;
  // Opens the key if need be, with the pending password or the private key.
  int get(uint32_t id, ar_key_ref* key);

  // The steps of the functions in encryption.h, which check and log before them.
  void set_engine(const ar_encr_engine* engine);
  // Of the password and the private key.
  void forget_secrets();
  // Also sets the features and the maps' hooks. `first_key` may be null.
  void turn_on(uint8_t alg, uint32_t current_id, ar_key_ref first_key);
  void rotate_to(ar_key_ref key);
  // False if another key 1 is open.
  bool accept_first_key(ar_key_ref key);
  // Does nothing once a key is open.
  void hold_password(const char* password, std::vector<uint8_t> wrapped_key);
  void hold_private_key(ar_named_pkey key);

  // These need an engine. Unwrapping is done on a worker.
  int generate(uint8_t alg, ar_key_ref* key) const;
  int unwrap(const std::vector<uint8_t>& record, const char* password, ar_key_ref* key) const;
  int unwrap(const std::vector<uint8_t>& record, const ar_named_pkey& pkey, ar_key_ref* key) const;

  // Two rotations side by side would store two keys under one number.
  kiv_co_mutex rotation_mutex;

 private:
  struct pending_password {
    ~pending_password();
    std::string password;
    std::vector<uint8_t> wrapped_key;
  };

  int open_with_password(ar_key_ref* key);
  int open_with_private_key(uint32_t id, ar_key_ref* key);

  archive& ar_;
  uint8_t alg_ = AR_ENCR_NONE;
  uint32_t current_id_ = 0;
  bool rotated_ = false;
  const ar_encr_engine* engine_ = nullptr;

  kiv_co_mutex mutex_;  // Held while a key is unwrapped, so that each is unwrapped once.
  std::map<uint32_t, ar_key_ref> ring_;
  std::shared_ptr<pending_password> pending_;  // Not held together with `private_key_`.
  ar_named_pkey private_key_;
};

// Logs that `action` has failed for want of an engine, and gives AR_ERR_INVALID_PARAMS.
int ar_refuse_without_engine(archive* ar, const char* action);

// The key of that number: AR_ERR_PASSWORD_REQUIRED if nothing that was given opens it,
// AR_ERR_INVALID_PARAMS if no engine could, AR_ERR_CORRUPTED if the archive has no such key.
int archive_encr_get_key(archive* ar, uint32_t key_id, ar_key_ref* key);

// What encryption adds to a segment at most; 0 without an algorithm. The write admission has
// opened the current key.
uint32_t archive_encr_get_overhead(archive* ar);

// Gives the maps their cipher hooks, if there is an algorithm. After `load` and `archive_lsm_init`.
void archive_encr_init_lsm(archive* ar);

// Wipes all keys and secrets. The member's destructor does the same.
void archive_encr_free(archive* ar);
