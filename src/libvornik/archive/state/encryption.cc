#include "libvornik/encryption.h"

#include <algorithm>
#include <cctype>
#include <mutex>

#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "libvornik/archive/state/key_map.h"
#include "libvornik/archive/state/keys.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/engine/io.h"
#include "libvornik/packing/mem_tree.h"

namespace {

const char* alg_name(uint8_t alg) {
  const char* name = archive_encr_alg_get_str(alg);
  return name != nullptr ? name : "unknown";
}

// `action` completes "can't ..." in the log.
int check_has_alg(archive* ar, const std::string& action) {
  if (ar->keys->alg() != AR_ENCR_NONE) return 0;
  kiv_log(KIV_LOG_ERROR, "ar#%u: can't %s: encr alg is not set", ar->io->id, action.c_str());
  return AR_ERR_INVALID_PARAMS;
}

int check_can_change(archive* ar, const std::string& action) {
  return ar_is_readonly(ar) ? AR_ERR_READ_ONLY : check_has_alg(ar, action);
}

// A null comes from a variable that is not set: to take it for an empty text would give everybody
// the backup.
int check_is_given(const archive* ar, const char* what, const char* text) {
  if (text != nullptr) return 0;
  kiv_log(KIV_LOG_ERROR, "ar#%u: no %s was given", ar->io->id, what);
  return AR_ERR_INVALID_PARAMS;
}

// The key map has no room for a longer name.
int check_can_change_user(archive* ar, const char* action, const char* user) {
  if (const int given = check_is_given(ar, "user", user)) return given;
  const int result = check_can_change(ar, kiv_format("%s '%s'", action, user));
  return result == 0 && ar_user_entry(user).size() > LSM_MAX_KV_LEN ? AR_ERR_INVALID_PARAMS
                                                                    : result;
}

// Reads the next key of a PEM text.
int load_pkey(archive* ar, const char** text, bool is_private, const char* passphrase,
              ar_named_pkey* pkey) {
  const ar_encr_engine& engine = *ar->keys->engine();
  ar_encr_pkey* loaded = nullptr;
  const int result = engine.load_pkey(ar->io->id, &loaded, text, is_private, passphrase);
  if (result < 0) return result;
  pkey->key.reset(loaded, engine.free_pkey);
  return std::min(engine.get_pkey_id(ar->io->id, loaded, pkey->id), 0);
}

int load_public_part(archive* ar, const char** text, ar_named_pkey* pkey) {
  const char* as_private = *text;
  const int public_result = load_pkey(ar, text, false, nullptr, pkey);
  if (public_result == 0) return 0;
  const int private_result = load_pkey(ar, &as_private, true, nullptr, pkey);
  if (private_result < 0 && as_private <= *text) return public_result;
  *text = as_private;
  return private_result;
}

// Has `take` read one block after the other, at least one, until only white space is left.
template <class Take>
int for_each_block(const char* text, Take take) {
  do {
    if (const int result = take(&text); result < 0) return result;
    while (std::isspace(static_cast<unsigned char>(*text)) != 0) ++text;
  } while (*text != '\0');
  return 0;
}

int wrap_for(archive* ar, const ar_data_key& key, const ar_named_pkey& pkey,
             std::vector<uint8_t>* record) {
  return on_worker(kiv_pool::cpu, [&, id = ar->io->id] {
    return key.engine().wrap_key_pkey(id, key.get(), record, pkey.key.get());
  });
}

int store(archive* ar, std::string_view entry, const std::vector<uint8_t>& record) {
  ar_transaction transaction(ar);
  return transaction.finish(ar_key_map_add(ar, entry, record));
}

// One public key's turn in a rotation.
int grant_new_key(archive* ar, const ar_named_pkey& pkey) {
  ar_keys& keys = *ar->keys;
  const uint32_t new_id = keys.current_id() + (keys.rotated() ? 0 : 1);
  int result = ar_key_map_require(ar, pkey.id, new_id - 1, "can't use pub key",
                                  AR_ERR_PASSWORD_REQUIRED, nullptr);
  if (result < 0) return result;

  ar_key_ref key;
  result = keys.rotated() ? keys.get(new_id, &key) : keys.generate(keys.alg(), &key);
  if (result < 0) return result;
  std::vector<uint8_t> record;
  if (result = wrap_for(ar, *key, pkey, &record); result < 0) return result;

  // Only a key that is stored may encrypt, and no commit sees the one without the other.
  ar_transaction transaction(ar);
  result = ar_key_map_add(ar, ar_pkey_entry(pkey.id, new_id), record);
  if (result == 0 && !keys.rotated()) keys.rotate_to(std::move(key));
  return transaction.finish(result);
}

}  // namespace

void archive_encr_set_engine(archive* ar, const ar_encr_engine* engine) {
  ar->keys.at_any_time()->set_engine(engine);
}

int archive_encr_set_alg(archive* ar, uint8_t alg) {
  ar_keys& keys = *ar->keys;
  ar_transaction transaction(ar);
  if (alg == keys.alg()) return 0;
  if (ar_is_readonly(ar)) return AR_ERR_READ_ONLY;
  const std::string action = kiv_format("can't set encr alg %s", alg_name(alg));
  if (keys.alg() != AR_ENCR_NONE) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: %s: already set to %s", ar->io->id, action.c_str(),
            alg_name(keys.alg()));
    return AR_ERR_INVALID_PARAMS;
  }
  if (keys.engine() == nullptr) return ar_refuse_without_engine(ar, action.c_str());

  ar_key_ref key;
  if (const int result = keys.generate(alg, &key); result < 0) return result;
  keys.turn_on(alg, AR_FIRST_KEY, std::move(key));
  return transaction.finish(0);
}

uint8_t archive_encr_get_alg(archive* ar) { return ar->keys.at_any_time()->alg(); }

bool archive_encr_is_initialized(archive* ar) {
  const ar_keys* keys = ar->keys.at_any_time();
  return keys->password_pending() || keys->any_open();
}

int archive_encr_set_passwd(archive* ar, const char* user, const char* password) {
  int result = check_can_change_user(ar, "set password for", user);
  if (result == 0) result = check_is_given(ar, "password", password);
  if (result < 0) return result;
  ar_key_ref key;
  if (result = ar->keys->get(AR_FIRST_KEY, &key); result < 0) return result;

  std::vector<uint8_t> record;
  result = on_worker(kiv_pool::cpu, [&, id = ar->io->id] {
    return key->engine().wrap_key(id, key->get(), &record, password);
  });
  return result < 0 ? result : store(ar, ar_user_entry(user), record);
}

int archive_encr_use_passwd(archive* ar, const char* user, const char* password, bool verify) {
  int result = check_is_given(ar, "user", user);
  if (result == 0) result = check_is_given(ar, "password", password);
  if (result < 0) return result;
  const std::string action = kiv_format("use password for '%s'", user);
  result = check_has_alg(ar, action);
  if (result < 0) return result;
  const auto refuse = [&](const char* reason, int code) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: can't %s: %s", ar->io->id, action.c_str(), reason);
    return code;
  };

  std::vector<uint8_t> record;
  if (result = ar_key_map_find(ar, ar_user_entry(user), &record); result < 0) return result;
  if (result == 0) return refuse("user not found", AR_ERR_NOT_FOUND);
  if (!verify) {
    ar->keys->hold_password(password, std::move(record));
    return 0;
  }

  if (ar->keys->engine() == nullptr) {
    return ar_refuse_without_engine(ar, ("can't " + action).c_str());
  }
  ar_key_ref key;
  if (result = ar->keys->unwrap(record, password, &key); result < 0) return result;
  if (!ar->keys->accept_first_key(std::move(key))) {
    return refuse("invalid password", AR_ERR_PASSWORD_REQUIRED);
  }
  return 0;
}

int archive_encr_has_user(archive* ar, const char* user) {
  if (const int result = check_is_given(ar, "user", user)) return result;
  return ar_key_map_find(ar, ar_user_entry(user), nullptr);
}

int archive_encr_rm_user(archive* ar, const char* user) {
  const int result = check_can_change_user(ar, "disable user", user);
  if (result < 0) return result;
  ar_transaction transaction(ar);
  return transaction.finish(ar_key_map_del(ar, ar_user_entry(user)));
}

int archive_encr_user_list_start(archive* ar, ar_encr_user_list* list) {
  *list = {.name = {}, .ar = ar};
  return ar_key_map_next_user(ar, nullptr, &list->name);
}

int archive_encr_user_list_next(ar_encr_user_list* list) {
  return ar_key_map_next_user(list->ar, &list->name, &list->name);
}

void archive_encr_user_list_release(ar_encr_user_list* list) { list->name.clear(); }

int archive_encr_set_pub_keys(archive* ar, const char* pem) {
  if (const int result = check_can_change(ar, "set public keys"); result < 0) return result;
  ar_key_ref key;
  if (const int result = ar->keys->get(AR_FIRST_KEY, &key); result < 0) return result;

  return for_each_block(pem, [&](const char** text) {
    ar_named_pkey pkey;
    if (const int result = load_public_part(ar, text, &pkey); result < 0) return result;
    std::vector<uint8_t> record;
    if (const int result = wrap_for(ar, *key, pkey, &record); result < 0) return result;
    return store(ar, ar_pkey_entry(pkey.id, AR_FIRST_KEY), record);
  });
}

int archive_encr_use_priv_key(archive* ar, const char* pem, const char* passphrase) {
  constexpr const char* kAction = "can't set private key";
  int result = check_has_alg(ar, "set private key");
  if (result < 0) return result;
  if (ar->keys->any_open()) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: %s: already exists", ar->io->id, kAction);
    return AR_ERR_INVALID_PARAMS;
  }
  if (ar->keys->engine() == nullptr) return ar_refuse_without_engine(ar, kAction);

  ar_named_pkey pkey;
  if (result = load_pkey(ar, &pem, true, passphrase, &pkey); result < 0) return result;
  result = ar_key_map_require(ar, pkey.id, AR_FIRST_KEY, kAction, AR_ERR_NOT_FOUND, nullptr);
  if (result == 0) ar->keys->hold_private_key(std::move(pkey));
  return result;
}

int archive_encr_use_pub_keys(archive* ar, const char* pem) {
  if (const int result = check_can_change(ar, "use public key"); result < 0) return result;
  const std::lock_guard lock(ar->keys->rotation_mutex);
  if (ar->keys->engine() == nullptr) return ar_refuse_without_engine(ar, "can't use public key");

  return for_each_block(pem, [&](const char** text) {
    ar_named_pkey pkey;
    const int result = load_pkey(ar, text, false, nullptr, &pkey);
    return result < 0 ? result : grant_new_key(ar, pkey);
  });
}

int archive_copy_encr_setup(archive* destination, archive* source) {
  if (ar_is_readonly(destination)) return AR_ERR_READ_ONLY;
  ar_transaction transaction(destination);
  const uint32_t id = destination->io->id;
  if (const uint8_t alg = destination->keys->alg(); alg != AR_ENCR_NONE) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: can't copy encr setup: encr alg already set to %s", id,
            alg_name(alg));
    return AR_ERR_INVALID_PARAMS;
  }
  if (!destination->io->delete_on_close) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: can't copy encr setup: archive must be new", id);
    return AR_ERR_INVALID_PARAMS;
  }
  if (source->keys->alg() == AR_ENCR_NONE) return 0;

  destination->keys->turn_on(source->keys->alg(), source->keys->current_id(), nullptr);
  return transaction.finish(ar_key_map_copy(destination, source));
}
