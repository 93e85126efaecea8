// The name map name by name, and which of a name's entries some slices need. It opens no item and
// takes no name's lock, so it may run inside a transaction or under the commit locks.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "libvornik/archive/record.h"
#include "libvornik/item_info.h"

// All entries of one name, in any of its spellings; the newest comes first.
using ar_name_entries = std::span<const ar_item_info>;

// Visits each name that has entries in the slices [lowest, highest], with those entries, up to the
// first failure. `visit` may remove them.
int ar_walk_names(archive* ar, uint32_t lowest, uint32_t highest,
                  const std::function<int(ar_name_entries)>& visit);

// For each of the entries, whether one of the slices needs it: as what it shows, as the last
// complete version behind that, or as a deletion that hides such an entry. The slices ascend, and
// all is of one chain.
std::vector<bool> ar_needed_entries(ar_name_entries entries, std::span<const uint32_t> slice_ids);

// AR_ERR_PASSWORD_REQUIRED unless the archive's maps can be read.
int ar_require_map_key(archive* ar);
