#include "libvornik/archive/upkeep/name_walk.h"

#include <algorithm>

#include "libkiv_io/coroutine.h"
#include "libvornik/archive/state/keys.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/maps/name_map.h"

namespace {

// A visit may do much without ever waiting, and all archives share the loop.
constexpr uint32_t kNamesPerTurn = 128;

}  // namespace

int ar_walk_names(archive* ar, uint32_t lowest, uint32_t highest,
                  const std::function<int(ar_name_entries)>& visit) {
  const auto compare = archive_get_plain_sort(ar) ? ar_memcmp_cmp : ar_paths_cmp;
  std::vector<ar_item_info> entries;
  uint32_t visited = 0;
  lsm_iter iter(*ar->maps->items);
  int found = lsm_lookup_ge(iter, {});
  for (; found > 0; found = lsm_lookup_next(iter)) {
    const ar_item_key key = lsm_key2item_info_nocopy(iter.key);
    if (key.slice_id < lowest || key.slice_id > highest) continue;
    if (!entries.empty() && compare(entries.back().name, key.name) != 0) {
      if (const int result = visit(entries); result < 0) return result;
      entries.clear();
      if (++visited % kNamesPerTurn == 0) kiv_co_schedule();
    }
    ar_item_info& entry = entries.emplace_back();
    lsm_key2item_info(iter.key, &entry);
    if (!entry.deleted) lsm_val2item_info(iter.value, &entry);
  }
  return found < 0 || entries.empty() ? found : visit(entries);
}

std::vector<bool> ar_needed_entries(ar_name_entries entries, std::span<const uint32_t> slice_ids) {
  std::vector<bool> needed(entries.size());
  bool wants_complete = false;
  for (std::size_t i = 0; i < entries.size(); ++i) {
    const auto first = std::ranges::lower_bound(slice_ids, entries[i].slice_id);
    const bool shown = first != slice_ids.end() && (i == 0 || *first < entries[i - 1].slice_id);
    const bool settled = entries[i].completed || entries[i].deleted;
    needed[i] = shown || (wants_complete && settled);
    wants_complete = !settled && (wants_complete || shown);
  }
  for (std::size_t i = entries.size(); i-- > 0 && (!needed[i] || entries[i].deleted);) {
    needed[i] = false;
  }
  return needed;
}

int ar_require_map_key(archive* ar) {
  ar_key_ref key;
  return ar->keys->alg() != AR_ENCR_NONE ? archive_encr_get_key(ar, AR_FIRST_KEY, &key) : 0;
}
