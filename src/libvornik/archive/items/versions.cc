#include "libvornik/archive/items/versions.h"

#include "libkiv_io/bug.h"
#include "libvornik/archive/items/extents.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/record.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/maps/link_map.h"
#include "libvornik/maps/name_map.h"
#include "libvornik/maps/notary_map.h"

namespace {

// A differential that is being started still shows some of the incrementals beneath it.
bool is_being_started(archive* ar) {
  return ar_current_slice_id(ar) != 0 && ar->items->changes_barred() && !ar->items->frozen();
}

uint32_t latest_slice_id(archive* ar) {
  return is_being_started(ar) ? ar->slices->last().id : ar_slice_last_id(ar);
}

}  // namespace

int ar_resolve_slice(archive* ar, uint32_t slice_id, ar_slice* slice) {
  if (slice_id == AR_LATEST_SLICE) slice_id = latest_slice_id(ar);
  if (slice_id == 0) return AR_ERR_NOT_FOUND;
  if (is_being_started(ar) && slice_id == ar_current_slice_id(ar)) return AR_ERR_INVALID_PARAMS;
  const ar_slice& at_hand =
      slice_id == ar_current_slice_id(ar) ? ar->slices->current() : ar->slices->last();
  if (slice_id == at_hand.id) {
    *slice = at_hand;
    return 0;
  }
  return archive_slice_query(ar, slice_id, slice);
}

int ar_unless_removed(archive* ar, uint32_t slice_id, uint64_t epoch, int found) {
  if (found < 0 || (ar->items->epoch() == epoch && !ar->items->frozen())) return found;
  ar_slice slice;
  const int result = ar_resolve_slice(ar, slice_id, &slice);
  return result < 0 ? result : found;
}

int ar_item_query(archive* ar, ar_name name, uint32_t slice_id, ar_item_info* info) {
  if (slice_id == AR_LATEST_SLICE) slice_id = latest_slice_id(ar);
  if (slice_id == 0) return 0;
  const uint64_t epoch = ar->items->epoch();
  ar_slice slice;
  if (const int result = ar_resolve_slice(ar, slice_id, &slice); result < 0) return result;
  const int found = ar_item_query_range(ar, name, slice.base_id, slice.id, info);
  return ar_unless_removed(ar, slice.id, epoch, found);
}

int ar_item_query_range(archive* ar, ar_name name, uint32_t lowest, uint32_t highest,
                        ar_item_info* info) {
  lsm_iter iter(*ar->maps->items);
  const int found = lsm_name_map_lookup(&iter, name, lowest, highest);
  if (found <= 0) return found;
  lsm_key2item_info(iter.key, info);
  if (info->deleted) return 0;
  lsm_val2item_info(iter.value, info);
  return 1;
}

int ar_item_lookup_slice_id(archive* ar, uint64_t data_id, uint32_t highest, uint32_t* slice_id) {
  lsm_iter iter(*ar->maps->links);
  const int found = lsm_nlink_map_lookup(&iter, data_id, 0, highest);
  *slice_id = found > 0 ? lsm_key2link_key(iter.key).slice_id : 0;
  return found;
}

int ar_item_names(archive* ar, uint64_t data_id, uint32_t slice_id, std::vector<std::string>* names,
                  std::size_t most) {
  lsm_iter iter(*ar->maps->links);
  int found = lsm_nlink_map_lookup(&iter, data_id, slice_id, slice_id);
  for (; found > 0; found = lsm_lookup_next(iter)) {
    names->emplace_back(lsm_key2link_key(iter.key).name);
    if (names->size() == most) return 0;
  }
  return found;
}

int ar_item_current_value(archive* ar, uint64_t data_id, ar_item_info* info) {
  const uint32_t current = ar_current_slice_id(ar);
  if (const ar_item* open = ar->items->find(data_id, current)) {
    *info = open->info;
    return 1;
  }
  std::vector<std::string> names;
  const int result = ar_item_names(ar, data_id, current, &names, 1);
  if (result < 0 || names.empty()) return result;
  const int found = ar_item_query_range(ar, names[0], current, current, info);
  if (found < 0 || (found > 0 && info->data_id == data_id)) return found;
  ar_item_log(KIV_LOG_ERROR, ar, "link of item %" PRIu64 " in slice %u has no entry: \"%.*s\"",
              data_id, current, AR_NAME(names[0]));
  return AR_ERR_CORRUPTED;
}

int ar_item_write_entry(archive* ar, const ar_item_info& info, ar_name name) {
  const ar_item_key key{.name = name,
                        .slice_id = info.slice_id,
                        .type = info.type,
                        .completed = info.completed,
                        .linked = info.linked};
  return lsm_item_name_add_ex(ar->maps->items, key, info.streams, info.user_value, info.notary_id);
}

int ar_item_update_links(archive* ar, ar_item_info* info) {
  KIV_ASSERT(info->slice_id == ar_current_slice_id(ar));
  ar_item* open = ar->items->find(info->data_id, info->slice_id);
  if (open != nullptr && open->sole_name) return ar_item_write_entry(ar, *info, open->info.name);

  std::vector<std::string> names;
  if (const int result = ar_item_names(ar, info->data_id, info->slice_id, &names); result < 0) {
    return result;
  }
  info->linked |= names.size() > 1;
  if (open != nullptr) open->sole_name = names.size() == 1 && names[0] == open->info.name;
  for (const std::string& name : names) {
    if (const int result = ar_item_write_entry(ar, *info, name); result < 0) return result;
  }
  return 0;
}

int ar_item_add_first_name(archive* ar, const ar_item_info& info, ar_name name) {
  KIV_ASSERT(info.slice_id == ar_current_slice_id(ar));
  int result = link_map_add(ar->maps->links, info.data_id, info.slice_id, name);
  if (result == 0 && info.notary_id != 0) {
    result = lsm_notary_item_add_ref(ar->maps->notary, info.notary_id);
  }
  return result < 0 ? result : ar_item_write_entry(ar, info, name);
}

int ar_item_add_name(archive* ar, ar_item_info* info, ar_name name) {
  info->slice_id = ar_current_slice_id(ar);
  uint32_t newest = 0;
  int result = ar_item_lookup_slice_id(ar, info->data_id, info->slice_id, &newest);
  if (result < 0) return result;
  if (newest != info->slice_id) return ar_item_add_first_name(ar, *info, name);

  if (ar_item* open = ar->items->find(info->data_id, info->slice_id)) open->sole_name = false;
  result = link_map_add(ar->maps->links, info->data_id, info->slice_id, name);
  if (result < 0) return result;
  // The other names are left alone if they have the flag, or n links would cost n squared.
  return info->linked ? ar_item_write_entry(ar, *info, name) : ar_item_update_links(ar, info);
}

int ar_duplicate_item(archive* ar, ar_item_info* info) {
  for (auto& [id, stream] : info->streams) {
    const uint64_t copy = ar->position->next_item_id();
    if (const int result = ar_copy_extents(ar, stream, info->slice_id, copy); result < 0) {
      return result;
    }
    stream.data_id = copy;
    stream.modified = false;
  }
  info->data_id = info->streams.at(0).data_id;
  info->slice_id = ar_current_slice_id(ar);
  info->deleted = false;
  return ar_item_add_first_name(ar, *info, info->name);
}

int archive_item_rm_name(archive* ar, ar_name name, uint32_t slice_id, uint64_t data_id) {
  KIV_ASSERT(ar_in_transaction(ar));
  const int result = link_map_del(ar->maps->links, data_id, slice_id, name);
  return result < 0 ? result : lsm_item_name_del(ar->maps->items, name, slice_id);
}

int ar_item_set_has_links_flag(archive* ar, ar_name name) {
  ar_item_info info;
  const int found = ar_item_query(ar, name, AR_LATEST_SLICE, &info);
  if (found < 0) return found;
  if (found == 0 || info.slice_id != ar_current_slice_id(ar)) {
    ar_item_log(KIV_LOG_ERROR, ar, "item for update not found: \"%.*s\"", AR_NAME(name));
    return AR_ERR_CORRUPTED;
  }
  if (ar_item* open = ar->items->find(info.data_id, info.slice_id)) open->info.linked = true;
  return ar_item_update_links(ar, &info);
}

int ar_upgrade_link_flags(archive* ar) {
  const uint32_t current = ar_current_slice_id(ar);
  if (current == 0) return 0;
  lsm_iter iter(*ar->maps->links);
  uint64_t data_id = 0;
  uint64_t names = 0;
  int found = lsm_lookup_ge(iter, lsm_kv());
  for (; found > 0; found = lsm_lookup_next(iter)) {
    const auto link = lsm_key2link_key(iter.key);
    if (link.slice_id != current) continue;
    names = std::exchange(data_id, link.data_id) == link.data_id ? names + 1 : 1;
    if (names != 2) continue;
    if (const int result = ar_item_set_has_links_flag(ar, link.name); result < 0) return result;
  }
  return found;
}
