// Listings, and the questions that are answered from the name map and the hard-link map alone.
#include <algorithm>
#include <memory>

#include "libkiv_io/bug.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/names.h"
#include "libvornik/archive/items/versions.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/item_list.h"
#include "libvornik/maps/link_map.h"
#include "libvornik/maps/name_map.h"
#include "libvornik/maps/path_order.h"

struct ar_list_position {
  explicit ar_list_position(lsm& map) : iter(map) {}

  lsm_iter iter;

  // The rest is an item listing's. A name's entries come newest first.
  uint32_t base_slice = 0;
  uint32_t lower_slice = 0;
  uint32_t upper_slice = 0;
  uint64_t epoch = 0;
  std::string name;             // Whose entries are being passed.
  bool wants_complete = false;  // Its newest version was incomplete.
  uint32_t deleted_in = 0;      // Its deletion is still to be reported.
};

namespace {

enum class verdict { accept, skip, end };

bool lists_children(const ar_item_list& list) {
  return list.show_children || list.show_direct_children;
}

bool is_same_name(archive* ar, ar_name a, ar_name b) {
  if (a == b) return true;
  const bool escapes = a.find('\\') != ar_name::npos || b.find('\\') != ar_name::npos;
  return escapes && !archive_get_plain_sort(ar) && ar_paths_cmp(a, b) == 0;
}

verdict judge_older_entry(const ar_item_list& list, ar_list_position& at, ar_item_info& entry) {
  if (entry.slice_id < at.base_slice) return verdict::skip;
  if (entry.deleted && (at.wants_complete || at.deleted_in != 0)) {
    at.deleted_in = list.show_deleted && entry.slice_id >= at.lower_slice ? entry.slice_id : 0;
    at.wants_complete = false;
    return verdict::skip;
  }
  if (at.wants_complete) {
    at.wants_complete = !entry.completed;
    return entry.completed ? verdict::accept : verdict::skip;
  }
  if (at.deleted_in == 0) return verdict::skip;
  if (!entry.completed && !list.show_incomplete) {
    if (!list.show_last_complete_version) at.deleted_in = 0;
    return verdict::skip;
  }
  entry.deleted = true;
  entry.slice_id = std::exchange(at.deleted_in, 0);
  return verdict::accept;
}

// Between a folder's children stand those of its other spellings.
verdict judge_stranger(const ar_item_list& list, ar_name name) {
  const bool is_other_spelling =
      !name.starts_with(list.parent_name) &&
      ar_name_without_escapes(name).starts_with(ar_name_without_escapes(list.parent_name));
  return is_other_spelling ? verdict::skip : verdict::end;
}

verdict judge(const ar_item_list& list, ar_list_position& at, ar_item_info& entry) {
  if (is_same_name(list.ar, entry.name, at.name)) return judge_older_entry(list, at, entry);
  if (lists_children(list) &&
      !ar_paths_child(list.parent_name, entry.name, list.show_direct_children)) {
    return judge_stranger(list, entry.name);
  }
  if (entry.slice_id > at.upper_slice || entry.slice_id < at.lower_slice) return verdict::skip;
  at.name = entry.name;
  at.deleted_in = entry.deleted && list.show_deleted ? entry.slice_id : 0;
  at.wants_complete = !entry.deleted && !entry.completed && list.show_last_complete_version;
  return !entry.deleted && (entry.completed || list.show_incomplete) ? verdict::accept
                                                                     : verdict::skip;
}

// `found` tells whether the iterator stands on an entry.
int skip_to_listable(ar_item_list& list, int found) {
  lsm_iter& iter = list.position->iter;
  for (; found > 0; found = lsm_lookup_next(iter)) {
    lsm_key2item_info(iter.key, &list.item);
    const verdict judged = judge(list, *list.position, list.item);
    if (judged == verdict::skip) continue;
    if (judged == verdict::end) return 0;
    lsm_val2item_info(iter.value, &list.item);
    return 1;
  }
  return found;
}

int find_listable(ar_item_list& list, int found) {
  const ar_list_position& at = *list.position;
  return ar_unless_removed(list.ar, at.upper_slice, at.epoch, skip_to_listable(list, found));
}

int check_inputs(archive* ar, const ar_item_list& list) {
  if (lists_children(list) && archive_get_plain_sort(ar)) {
    ar_item_log(KIV_LOG_ERROR, ar,
                "archive_item_list_start(): show-children listing with PLAIN_SORT archives is "
                "disabled");
    return AR_ERR_INVALID_PARAMS;
  }
  if (list.show_last_complete_version && list.show_incomplete) {
    ar_item_log(KIV_LOG_ERROR, ar,
                "archive_item_list_start(): show_last_complete_version and show_incomplete are "
                "mutually exclusive");
    return AR_ERR_INVALID_PARAMS;
  }
  if (!ar_name_can_be_looked_up(ar, list.start_name) ||
      !ar_name_can_be_looked_up(ar, list.parent_name)) {
    return AR_ERR_INVALID_PARAMS;
  }
  KIV_ASSERT(!list.show_changes ||
             (list.slice_id != AR_LATEST_SLICE && list.slice_id >= list.start_slice_id));
  KIV_ASSERT(!lists_children(list) || list.parent_name.empty() || list.parent_name.ends_with('/'));
  KIV_ASSERT(list.start_name.empty() || list.start_name.starts_with(list.parent_name));
  return 0;
}

int start_listing(archive* ar, ar_item_list& list) {
  const uint64_t epoch = ar->items->epoch();
  ar_slice slice;
  int result = check_inputs(ar, list);
  if (result == 0) result = ar_resolve_slice(ar, list.slice_id, &slice);
  if (result < 0) return result;
  if (list.show_changes && list.start_slice_id < slice.base_id) {
    ar_item_log(KIV_LOG_ERROR, ar,
                "can't list changes: start_slice_id=%u is less than prev_full_slice_id=%u",
                list.start_slice_id, slice.base_id);
    return AR_ERR_INVALID_PARAMS;
  }
  if (list.show_changes) list.show_incomplete = list.show_deleted = true;

  list.position = std::make_shared<ar_list_position>(*ar->maps->items);
  ar_list_position& at = *list.position;
  at.epoch = epoch;
  at.base_slice = slice.base_id;
  at.lower_slice = list.show_changes ? list.start_slice_id : slice.base_id;
  // A slice that is created while the listing runs is not the one that was asked for.
  at.upper_slice = slice.id;
  ar_item_log(KIV_LOG_TRACE, ar, "list items slice range %u:%u", at.lower_slice, list.slice_id);
  const ar_name first =
      list.start_name.empty() && lists_children(list) ? list.parent_name : list.start_name;
  const std::string key = lsm_alloc_item_name_key(slice.id, first);
  return find_listable(list, lsm_lookup_ge(at.iter, lsm_kv(std::string_view(key))));
}

int find_version(ar_item_versions_list& list, int found) {
  lsm_iter& iter = list.position->iter;
  for (; found > 0; found = lsm_lookup_next(iter)) {
    ar_item_info& entry = list.item;
    lsm_key2item_info(iter.key, &entry);
    if (entry.name != list.name || (entry.deleted && !list.show_deleted)) continue;
    if (!entry.completed && !list.show_incomplete) continue;
    lsm_val2item_info(iter.value, &entry);
    return 1;
  }
  return found;
}

int find_link(ar_item_link_list& list, int found) {
  lsm_iter& iter = list.position->iter;
  for (; found > 0; found = lsm_lookup_next(iter)) {
    const auto link = lsm_key2link_key(iter.key);
    const int shown = archive_item_query_info(list.ar, link.name, list.slice_id, &list.item);
    if (shown < 0) return shown;
    // The name may have gone to another item since its link was read.
    if (shown > 0 && list.item.slice_id == link.slice_id && list.item.data_id == list.data_id) {
      return 1;
    }
  }
  return found;
}

template <class List>
void release(List* list) {
  list->position.reset();
  list->item = {};
}

template <class List>
int release_unless_found(List* list, int found) {
  if (found <= 0) release(list);
  return found;
}

template <class List>
int advance(List* list, int (*find)(List&, int)) {
  if (!list->position) return 0;
  return release_unless_found(list, find(*list, lsm_lookup_next(list->position->iter)));
}

// 1 and the first slice from the version's own on, if that still belongs to its chain.
int first_slice_showing(archive* ar, uint32_t version, uint32_t last, uint32_t* slice_id) {
  ar_slice_list slices{.start_slice_id = version};
  const int found = ar_slice_list_start(ar, &slices);
  const ar_slice first = slices.slice;
  ar_slice_list_release(&slices);
  if (found <= 0) return found;
  if (first.id > last || version < first.base_id) return 0;
  *slice_id = first.id;
  return 1;
}

int find_slice_in_range(archive* ar, ar_name name, uint32_t first, uint32_t last,
                        uint32_t* slice_id) {
  if (first > last) return 0;
  const ar_name_lock lock(ar, name);
  lsm_iter iter(*ar->maps->items);
  ar_item_info entry;
  int found = lsm_name_map_lookup(&iter, name, first, last);
  for (; found > 0; found = lsm_lookup_next(iter)) {
    lsm_key2item_info(iter.key, &entry);
    if (entry.deleted || entry.name != name) {
      last = entry.slice_id - 1;
    } else if (found = first_slice_showing(ar, entry.slice_id, last, slice_id); found != 0) {
      break;
    }
  }
  return found;
}

}  // namespace

int ar_item_list_start(archive* ar, ar_item_list* list) {
  ar_item_log(KIV_LOG_TRACE, ar,
              "ar_item_list_start(start_name=\"%.*s\",parent_name=\"%.*s\",start_slice_id=%u,"
              "slice_id=%u,show_changes=%u,show_deleted=%u,show_incomplete=%u,show_children=%u,"
              "show_direct_children=%u, show_last_complete_version=%u",
              AR_NAME(list->start_name), AR_NAME(list->parent_name), list->start_slice_id,
              list->slice_id, list->show_changes, list->show_deleted, list->show_incomplete,
              list->show_children, list->show_direct_children, list->show_last_complete_version);
  list->ar = ar;
  return release_unless_found(list, start_listing(ar, *list));
}

int ar_item_list_next(ar_item_list* list) { return advance(list, find_listable); }

void ar_item_list_release(ar_item_list* list) { release(list); }

int ar_item_list_versions_start(archive* ar, ar_item_versions_list* list) {
  ar_item_log(KIV_LOG_TRACE, ar,
              "ar_item_list_versions_start(name=\"%.*s\",slice_id=%u,show_deleted=%u,"
              "show_incomplete=%u",
              AR_NAME(list->name), list->slice_id, list->show_deleted, list->show_incomplete);
  KIV_ASSERT(!list->name.empty());
  list->ar = ar;
  if (!ar_name_can_be_looked_up(ar, list->name)) return AR_ERR_INVALID_PARAMS;
  list->position = std::make_shared<ar_list_position>(*ar->maps->items);
  const uint32_t newest = list->slice_id != 0 ? list->slice_id : AR_LATEST_SLICE;
  const int found = lsm_name_map_lookup(&list->position->iter, list->name, 0, newest);
  return release_unless_found(list, find_version(*list, found));
}

int ar_item_list_versions_next(ar_item_versions_list* list) { return advance(list, find_version); }

void ar_item_list_versions_release(ar_item_versions_list* list) { release(list); }

int ar_item_link_list_start(archive* ar, uint64_t data_id, uint32_t slice_id,
                            ar_item_link_list* list) {
  // It only ends the range, so it may lie beyond the last slice.
  if (slice_id >= ar->slices->next_id()) slice_id = AR_LATEST_SLICE;
  *list = {.ar = ar,
           .data_id = data_id,
           .slice_id = slice_id,
           .position = std::make_shared<ar_list_position>(*ar->maps->links)};
  const int found = lsm_nlink_map_lookup(&list->position->iter, data_id, 0, slice_id);
  return release_unless_found(list, find_link(*list, found));
}

int ar_item_link_list_next(ar_item_link_list* list) { return advance(list, find_link); }

void ar_item_link_list_release(ar_item_link_list* list) { release(list); }

int archive_item_exists(archive* ar, ar_name name, uint32_t slice_id) {
  if (!ar_name_can_be_looked_up(ar, name)) return AR_ERR_INVALID_PARAMS;
  // A listing would say the same, but might pass any number of other names first.
  ar_slice slice;
  if (const int result = ar_resolve_slice(ar, slice_id, &slice); result < 0) return result;
  ar_item_info info;
  const int found = ar_item_query(ar, name, slice.id, &info);
  return found <= 0 ? found : static_cast<int>(info.completed && info.name == name);
}

int archive_item_query_slice_range(archive* ar, ar_name name, uint32_t first, uint32_t last,
                                   uint32_t* slice_id) {
  ar_item_log(KIV_LOG_TRACE, ar, "archive_item_query_slice_range(name=\"%.*s\",slices=%u-%u)",
              AR_NAME(name), first, last);
  if (!ar_name_can_be_looked_up(ar, name)) return AR_ERR_INVALID_PARAMS;
  const int found = find_slice_in_range(ar, name, first, last, slice_id);
  if (found > 0) return 0;
  const int error = found < 0 ? found : AR_ERR_NOT_FOUND;
  ar_item_log(KIV_LOG_DEBUG, ar, "item lookup error %d (%s) (name=%.*s,slices=%u-%u)", error,
              ar_strerror(error), AR_NAME(name), first, last);
  return error;
}

int archive_item_has_links(archive* ar, uint64_t data_id, uint32_t lowest_slice_id,
                           uint32_t slice_id) {
  uint32_t newest = 0;
  const int found = ar_item_lookup_slice_id(ar, data_id, slice_id, &newest);
  return found <= 0 ? found : static_cast<int>(newest >= lowest_slice_id);
}

int archive_item_query_name_by_item_id(archive* ar, uint64_t data_id, uint32_t slice_id,
                                       std::string* name) {
  std::vector<std::string> names;
  if (const int result = ar_item_names(ar, data_id, slice_id, &names, 1); result < 0) return result;
  if (names.empty()) return AR_ERR_NOT_FOUND;
  *name = std::move(names.front());
  return 0;
}
