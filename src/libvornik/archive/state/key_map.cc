#include "libvornik/archive/state/key_map.h"

#include "libkiv_io/log.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/base/hex.h"
#include "libvornik/trees/iterator.h"

namespace {

constexpr char kUser = 1;
constexpr char kPublicKey = 2;

}  // namespace

std::string ar_user_entry(std::string_view user) { return kUser + std::string(user); }

std::string ar_pkey_entry(const ar_pkey_id& pkey_id, uint32_t key_id) {
  std::string entry = kPublicKey + std::string(pkey_id.begin(), pkey_id.end());
  entry.resize(entry.size() + sizeof key_id);
  store_be32(&entry[entry.size() - sizeof key_id], key_id);
  return entry;
}

int ar_key_map_find(archive* ar, std::string_view entry, std::vector<uint8_t>* record) {
  if (entry.size() > LSM_MAX_KV_LEN) return 0;
  lsm_iter iter(*ar->maps->keys);
  const int found = lsm_lookup_eq(iter, entry);
  if (found > 0 && record != nullptr) {
    record->assign(iter.value.bytes().begin(), iter.value.bytes().end());
  }
  return found;
}

int ar_key_map_require(archive* ar, const ar_pkey_id& pkey_id, uint32_t key_id, const char* action,
                       int if_missing, std::vector<uint8_t>* record) {
  const int found = ar_key_map_find(ar, ar_pkey_entry(pkey_id, key_id), record);
  if (found != 0) return found < 0 ? found : 0;
  kiv_log(KIV_LOG_ERROR, "ar#%u: %s: can't find pkey_id %s", ar->io->id, action,
          hex_encode(pkey_id).c_str());
  return if_missing;
}

int ar_key_map_has_keys(archive* ar) {
  lsm_iter iter(*ar->maps->keys);
  const int found = lsm_lookup_ge(iter, std::string_view(&kUser, 1));
  return found > 0 ? iter.key.text().front() <= kPublicKey : found;
}

int ar_key_map_next_user(archive* ar, const std::string* after, std::string* user) {
  lsm_iter iter(*ar->maps->keys);
  const std::string from = ar_user_entry(after != nullptr ? *after : "");
  const int found = lsm_lookup_selective(iter, after != nullptr ? LSM_LOOKUP_GT : LSM_LOOKUP_GE,
                                         std::string_view(from), nullptr);
  if (found <= 0) return found;
  if (!iter.key.text().starts_with(kUser)) return 0;
  *user = iter.key.text().substr(1);
  return 1;
}

int ar_key_map_add(archive* ar, std::string_view entry, const std::vector<uint8_t>& record) {
  return lsm_add(*ar->maps->keys, entry, std::span(record));
}

int ar_key_map_del(archive* ar, std::string_view entry) { return lsm_del(*ar->maps->keys, entry); }

int ar_key_map_copy(archive* destination, archive* source) {
  lsm_iter iter(*source->maps->keys);
  int result = lsm_lookup_ge(iter, {});
  for (; result > 0; result = lsm_lookup_next(iter)) {
    if (result = lsm_add(*destination->maps->keys, iter.key, iter.value); result < 0) break;
  }
  return result;
}
