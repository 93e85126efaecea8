#include "libvornik/archive/state/keys.h"

#include <openssl/crypto.h>

#include <functional>
#include <mutex>

#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "libvornik/archive/state/key_map.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/engine/io.h"
#include "libvornik/trees/lsm.h"

namespace {

constexpr const char* kCannotUnwrap = "failed to unwrap encryption key";

// Runs `make`, which gives an engine's result and its new key, and takes the key over.
template <class Make>
int adopt(uint32_t ar_id, const ar_encr_engine& engine, ar_key_ref* key, Make make) {
  ar_encr_key* made = nullptr;
  if (const int result = make(&made); result < 0) return result;
  *key = std::make_shared<const ar_data_key>(ar_id, engine, made);
  return 0;
}

// Gives what `use` makes of key 1, or the failure to get that.
template <class Use>
int with_first_key(archive* ar, Use use) {
  ar_key_ref key;
  const int result = ar->keys->get(AR_FIRST_KEY, &key);
  return result < 0 ? result : use(*key);
}

int lsm_encrypt_fn(archive* ar, uint8_t* to, std::span<const uint8_t> from) {
  return with_first_key(
      ar, [&](const ar_data_key& key) { return key.encrypt(to, from.data(), from.size()); });
}

int lsm_decrypt_fn(archive* ar, uint8_t* to, std::span<const uint8_t> from) {
  return with_first_key(
      ar, [&](const ar_data_key& key) { return key.decrypt(to, from.data(), from.size()); });
}

int lsm_overhead_fn(archive* ar) {
  return with_first_key(ar,
                        [](const ar_data_key& key) { return static_cast<int>(key.overhead()); });
}

}  // namespace

ar_keys::pending_password::~pending_password() {
  OPENSSL_cleanse(password.data(), password.size());
}

ar_hdr_keys ar_keys::save() const { return {.alg = alg_, .key_id = current_id_}; }

int ar_keys::load(const ar_hdr_keys& stored) {
  if (archive_encr_alg_get_str(stored.alg) == nullptr ||
      (stored.alg == AR_ENCR_NONE) != (stored.key_id == 0)) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: invalid encr alg %u with key %u", ar_.io->id, stored.alg,
            stored.key_id);
    return AR_ERR_CORRUPTED;
  }
  alg_ = stored.alg;
  current_id_ = stored.key_id;
  return 0;
}

ar_key_ref ar_keys::find(uint32_t id) const {
  const auto found = ring_.find(id);
  return found != ring_.end() ? found->second : nullptr;
}

int ar_keys::get(uint32_t id, ar_key_ref* key) {
  if ((*key = find(id))) return 0;
  if (id == 0 || id > current_id_) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: %s %u: the archive has no such key", ar_.io->id, kCannotUnwrap,
            id);
    return AR_ERR_CORRUPTED;
  }
  const std::lock_guard lock(mutex_);
  if ((*key = find(id))) return 0;

  const bool by_password = id == AR_FIRST_KEY && pending_;
  if (!by_password && !private_key_.key) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: %s %u: set private key or password first", ar_.io->id,
            kCannotUnwrap, id);
    return AR_ERR_PASSWORD_REQUIRED;
  }
  if (engine_ == nullptr) return ar_refuse_without_engine(&ar_, kCannotUnwrap);
  const int result = by_password ? open_with_password(key) : open_with_private_key(id, key);
  if (result == 0) ring_[id] = *key;
  return result;
}

int ar_keys::open_with_password(ar_key_ref* key) {
  const std::shared_ptr<const pending_password> pending = pending_;
  const int result = unwrap(pending->wrapped_key, pending->password.c_str(), key);
  pending_.reset();
  if (result < 0) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: %s %u using password (err %d)", ar_.io->id, kCannotUnwrap,
            AR_FIRST_KEY, result);
  }
  return result;
}

int ar_keys::open_with_private_key(uint32_t id, ar_key_ref* key) {
  const ar_named_pkey pkey = private_key_;
  std::vector<uint8_t> record;
  int result =
      ar_key_map_require(&ar_, pkey.id, id, kCannotUnwrap, AR_ERR_PASSWORD_REQUIRED, &record);
  if (result < 0) return result;
  if (result = unwrap(record, pkey, key); result < 0) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: %s %u using private key (err %d)", ar_.io->id, kCannotUnwrap, id,
            result);
  }
  return result;
}

int ar_keys::generate(uint8_t alg, ar_key_ref* key) const {
  const uint32_t id = ar_.io->id;
  return adopt(id, *engine_, key,
               [&](ar_encr_key** made) { return engine_->generate_key(id, made, alg); });
}

int ar_keys::unwrap(const std::vector<uint8_t>& record, const char* password,
                    ar_key_ref* key) const {
  return on_worker(kiv_pool::cpu, [&, id = ar_.io->id, engine = engine_] {
    return adopt(id, *engine, key, [&](ar_encr_key** made) {
      return engine->unwrap_key(id, made, record, password);
    });
  });
}

int ar_keys::unwrap(const std::vector<uint8_t>& record, const ar_named_pkey& pkey,
                    ar_key_ref* key) const {
  return on_worker(kiv_pool::cpu, [&, id = ar_.io->id, engine = engine_] {
    return adopt(id, *engine, key, [&](ar_encr_key** made) {
      return engine->unwrap_key_pkey(id, made, record, pkey.key.get());
    });
  });
}

void ar_keys::set_engine(const ar_encr_engine* engine) {
  ring_.clear();
  private_key_ = {};
  engine_ = engine;
}

void ar_keys::forget_secrets() {
  pending_.reset();
  private_key_ = {};
}

void ar_keys::turn_on(uint8_t alg, uint32_t current_id, ar_key_ref first_key) {
  alg_ = alg;
  current_id_ = current_id;
  if (first_key) ring_[AR_FIRST_KEY] = std::move(first_key);
  ar_settings& settings = *ar_.settings;
  if (alg >= AR_ENCR_AES_128_GCM) settings.features |= AR_FEATURE_GCM;
  settings.features |= settings.feature_mask & AR_FEATURE_ENCRYPTED_C0;
  archive_encr_init_lsm(&ar_);
}

void ar_keys::rotate_to(ar_key_ref key) {
  ring_[++current_id_] = std::move(key);
  rotated_ = true;
}

bool ar_keys::accept_first_key(ar_key_ref key) {
  const std::lock_guard lock(mutex_);
  if (const ar_key_ref open = find(AR_FIRST_KEY)) {
    return key->engine().keys_equal(open->get(), key->get());
  }
  forget_secrets();
  ring_[AR_FIRST_KEY] = std::move(key);
  return true;
}

void ar_keys::hold_password(const char* password, std::vector<uint8_t> wrapped_key) {
  const std::lock_guard lock(mutex_);
  if (any_open()) return;
  forget_secrets();
  pending_ = std::make_shared<pending_password>();
  pending_->password = password;
  pending_->wrapped_key = std::move(wrapped_key);
}

void ar_keys::hold_private_key(ar_named_pkey key) {
  forget_secrets();
  private_key_ = std::move(key);
}

int ar_refuse_without_engine(archive* ar, const char* action) {
  kiv_log(KIV_LOG_ERROR, "ar#%u: %s: engine is not initialized", ar->io->id, action);
  return AR_ERR_INVALID_PARAMS;
}

int archive_encr_get_key(archive* ar, uint32_t key_id, ar_key_ref* key) {
  return ar->keys->get(key_id, key);
}

uint32_t archive_encr_get_overhead(archive* ar) {
  const ar_key_ref key = ar->keys->find(ar->keys->current_id());
  return key ? key->overhead() : 0;
}

void archive_encr_free(archive* ar) {
  ar->keys->forget_secrets();
  ar->keys->set_engine(nullptr);
}

void archive_encr_init_lsm(archive* ar) {
  if (ar->keys->alg() == AR_ENCR_NONE) return;
  const ar_maps& maps = *ar->maps;
  for (lsm* map : maps.all()) {
    if (map == maps.keys) continue;
    // Only these two hold names.
    const bool secret = map == maps.items || map == maps.links;
    lsm_cipher cipher{.overhead = std::bind_front(lsm_overhead_fn, ar),
                      .decrypt = std::bind_front(lsm_decrypt_fn, ar)};
    if (secret) cipher.encrypt = std::bind_front(lsm_encrypt_fn, ar);
    lsm_set_cipher(*map, std::move(cipher),
                   secret && (ar->settings->features & AR_FEATURE_ENCRYPTED_C0) != 0);
  }
}
