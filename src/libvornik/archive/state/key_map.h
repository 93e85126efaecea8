// The entries of the key map: key 1 wrapped for each user, and any key wrapped for a public key.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "libvornik/archive/state/keys.h"

// An entry's key. All users come before all public keys.
std::string ar_user_entry(std::string_view user);
std::string ar_pkey_entry(const ar_pkey_id& pkey_id, uint32_t key_id);

// 1 and the wrapped key, unless `record` is null; 0 if there is no such entry.
int ar_key_map_find(archive* ar, std::string_view entry, std::vector<uint8_t>* record);
// The same for a public key's entry. A missing one is logged as the reason why `action` fails, and
// gives `if_missing`; one that is there gives 0.
int ar_key_map_require(archive* ar, const ar_pkey_id& pkey_id, uint32_t key_id, const char* action,
                       int if_missing, std::vector<uint8_t>* record);

// Whether anybody has a key: 1, 0 or a failure.
int ar_key_map_has_keys(archive* ar);

// 1 and the user behind `after`, or the first if that is null; 0 if there is none.
int ar_key_map_next_user(archive* ar, const std::string* after, std::string* user);

// Changes run inside the caller's transaction.
int ar_key_map_add(archive* ar, std::string_view entry, const std::vector<uint8_t>& record);
int ar_key_map_del(archive* ar, std::string_view entry);
int ar_key_map_copy(archive* destination, archive* source);
