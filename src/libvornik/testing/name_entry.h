#pragma once

#include "libvornik/maps/name_map.h"

// Adds or replaces the entry that `info` describes, as it stands.
inline int PutEntry(lsm* map, const ar_item_info& info) {
  const ar_item_key key{.name = info.name,
                        .slice_id = info.slice_id,
                        .type = info.type,
                        .deleted = info.deleted,
                        .completed = info.completed,
                        .linked = info.linked};
  return lsm_item_name_add_ex(map, key, info.streams, info.user_value, info.notary_id);
}
