// Opening items, and the changes of an open item that leave its streams alone.
#include <algorithm>

#include "libkiv_io/format.h"
#include "libvornik/archive/items/change.h"
#include "libvornik/archive/items/held_version.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/names.h"
#include "libvornik/archive/items/record.h"
#include "libvornik/archive/items/versions.h"
#include "libvornik/archive/items/write_queue.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/settings.h"
#include "libvornik/item.h"
#include "libvornik/maps/name_map.h"

namespace {

// `epoch` is that of the call's start.
int refuse_while_frozen(archive* ar, ar_name name, uint64_t epoch) {
  if (!ar->items->frozen() && ar->items->epoch() == epoch) return 0;
  ar_item_log(KIV_LOG_ERROR, ar, "can't open '%.*s' while a slice is being cleaned or removed",
              AR_NAME(name));
  return AR_ERR_INVALID_PARAMS;
}

// For a reader, another spelling is another name.
int look_up_to_read(ar_held_version& version, ar_name name, uint32_t slice_id) {
  const int found = version.look_up(name, slice_id);
  return found == AR_ERR_EXISTS ? 0 : found;
}

// A listing gives a deleted item the slice of its deletion, which may hold other bytes under the
// same data id. So may an incomplete version that the listing has passed over.
int find_slice_before_deletion(archive* ar, ar_item_info* info) {
  lsm_iter iter(*ar->maps->items);
  int found = lsm_name_map_lookup(&iter, info->name, 0, info->slice_id);
  for (; found > 0; found = lsm_lookup_next(iter)) {
    ar_item_info entry;
    lsm_key2item_info(iter.key, &entry);
    lsm_val2item_info(iter.value, &entry);
    if (entry.deleted || entry.data_id != info->data_id) continue;
    if (info->completed && !entry.completed) continue;
    *info = std::move(entry);
    break;
  }
  return found;
}

// Makes a record of the current slice incomplete again.
int reopen(ar_item* item, bool truncate) {
  if (!item->info.completed && item->info.notary_id == 0 && !truncate) return 0;
  item->info.completed = false;
  int result = truncate ? archive_item_truncate_locked(item, 0) : 0;
  if (result == 0) result = ar_item_drop_notary(item);
  return result < 0 ? result : ar_item_write_back(item);
}

// Opens a version that the current slice has, or has just got a further name for.
int open_again(archive* ar, ar_held_version& version, uint8_t type, bool truncate,
               std::unique_ptr<ar_item> spare, ar_item** item) {
  ar_item* record = ar_item_acquire(ar, std::move(version.info), std::move(spare));
  // Whoever has it open as well shares the new type.
  record->dirty |= std::exchange(record->info.type, type) != type;
  const int result = reopen(record, truncate);
  if (result < 0) {
    archive_set_write_error(ar, result);
    ar_item_put(record);
  } else {
    *item = record;
  }
  return result;
}

// Enters a new item, or an older version, as the only name of its data id in the current slice.
int open_first(archive* ar, ar_held_version& version, uint8_t type, bool truncate, bool copy,
               std::unique_ptr<ar_item> spare, ar_item** item) {
  ar_item_info& info = version.info;
  info.type = type;
  info.completed = info.linked = false;
  info.notary_id = 0;
  streams_reset_modified(&info.streams);
  if (truncate) info.size = info.streams.at(0).size = 0;
  if (!copy) info.slice_id = ar_current_slice_id(ar);
  const int result = copy ? version.duplicate() : ar_item_add_first_name(ar, info, info.name);
  if (result < 0) return result;
  *item = ar_item_acquire(ar, std::move(info), std::move(spare));
  (*item)->sole_name = !copy;
  return 0;
}

int open_for_writing(archive* ar, ar_item_change& change, ar_name name, uint8_t type, uint32_t mode,
                     ar_item** item) {
  ar_held_version version(ar);
  const int found = version.look_up(name);
  const bool is_older = found > 0 && !version.is_current();
  const int fate = is_older ? version.compare_with_current_slice() : ar_held_version::ALONE;
  if (const int error = std::min(found, fate); error < 0) {
    ar_item_log(KIV_LOG_ERROR, ar, "failed to add item due to lookup err=%d(%s) (name=%.*s)", error,
                ar_strerror(error), AR_NAME(name));
    return error;
  }
  if (found > 0 && (mode & KIV_O_EXCL) != 0) return AR_ERR_EXISTS;
  if (found == 0 && (mode & KIV_O_CREAT) == 0) return AR_ERR_NOT_FOUND;
  const bool is_current = found > 0 && version.is_current();
  auto spare = ar_item_alloc(ar);
  if (!spare && !(is_current && version.record() != nullptr)) return AR_ERR_TOO_MANY_FILES;

  if (found == 0) {
    version.create(name);
    ++ar->slices->current().items_added;
  }
  if (is_older) ++ar->slices->current().items_changed;
  if (fate == ar_held_version::JOINS) {
    const int result = ar_item_add_name(ar, &version.value(), name);
    if (result < 0) return change.finish(result);
  }
  const bool truncate = (mode & KIV_O_TRUNC) != 0;
  const bool copy = fate == ar_held_version::DIVERGED;
  return change.finish(is_current
                           ? open_again(ar, version, type, truncate, std::move(spare), item)
                           : open_first(ar, version, type, truncate, copy, std::move(spare), item));
}

}  // namespace

int archive_item_query(archive* ar, ar_name name, uint32_t slice_id, ar_item** item) {
  ar_item_log(KIV_LOG_TRACE, ar, "archive_item_query(name=\"%.*s\",sid=%u)", AR_NAME(name),
              slice_id);
  *item = nullptr;
  if (!ar_name_can_be_looked_up(ar, name)) return AR_ERR_INVALID_PARAMS;
  const uint64_t epoch = ar->items->epoch();
  if (const int refusal = refuse_while_frozen(ar, name, epoch); refusal < 0) return refusal;
  const ar_name_lock lock(ar, name);
  ar_held_version version(ar);
  const int found = look_up_to_read(version, name, slice_id);
  if (found < 0) {
    ar_item_log(KIV_LOG_DEBUG, ar, "item lookup error %d (%s) (name=%.*s)", found,
                ar_strerror(found), AR_NAME(name));
    return found;
  }
  if (found == 0) {
    ar_item_log(KIV_LOG_TRACE, ar, "item not found (name=%.*s)", AR_NAME(name));
    return AR_ERR_NOT_FOUND;
  }
  // A removal may have begun during the lookup.
  if (const int refusal = refuse_while_frozen(ar, name, epoch); refusal < 0) return refusal;
  *item = ar_item_acquire(ar, std::move(version.info), ar_item_alloc(ar));
  return *item != nullptr ? 1 : AR_ERR_TOO_MANY_FILES;
}

int archive_item_query_info(archive* ar, ar_name name, uint32_t slice_id, ar_item_info* info) {
  ar_item_log(KIV_LOG_TRACE, ar, "archive_item_query_info(name=\"%.*s\",sid=%u)", AR_NAME(name),
              slice_id);
  if (!ar_name_can_be_looked_up(ar, name)) return AR_ERR_INVALID_PARAMS;
  const ar_name_lock lock(ar, name);
  ar_held_version version(ar);
  const int found = look_up_to_read(version, name, slice_id);
  *info = found > 0 ? std::move(version.info) : ar_item_info();
  return found;
}

ar_item* archive_item_open_by_info(archive* ar, const ar_item_info* info) {
  const uint64_t epoch = ar->items->epoch();
  ar_item_info version = *info;
  int found = version.deleted ? find_slice_before_deletion(ar, &version) : 1;
  const ar_lock link(ar->locks->links, version.data_id);
  if (found > 0 && version.slice_id == ar_current_slice_id(ar)) {
    // Writers would go on from this record, so it must not be older than the maps.
    ar_item_info present;
    found = ar_item_current_value(ar, version.data_id, &present);
    if (found > 0 && present.linked) present.name = version.name;
    if (found > 0) version = std::move(present);
  } else if (found > 0 && epoch != 0) {
    // A removal may have taken it since it was listed, and it would read as holes.
    uint32_t newest = 0;
    found = ar_item_lookup_slice_id(ar, version.data_id, version.slice_id, &newest);
    if (found > 0 && newest != version.slice_id) found = 0;
  }
  if (found < 0 || refuse_while_frozen(ar, info->name, epoch) < 0) return nullptr;
  auto spare = ar_item_alloc(ar);
  if (found > 0) return ar_item_acquire(ar, std::move(version), std::move(spare));
  // The version is no more, and its record is one that has lost its last name.
  if (spare) spare->info = std::move(version);
  return spare.release();
}

int archive_item_open(archive* ar, ar_name name, uint8_t type, uint32_t mode, ar_item** item) {
  ar_item_change change(ar, [&] {
    return kiv_format("archive_item_open(sid=%u,name=\"%.*s\",type=%u,mode=%#x)",
                      ar_current_slice_id(ar), AR_NAME(name), type, mode);
  });
  *item = nullptr;
  if (!archive_item_name_is_valid(ar, name)) return AR_ERR_INVALID_PARAMS;
  if ((mode & KIV_O_ACCMODE) == KIV_O_RDONLY) {
    return std::min(archive_item_query(ar, name, AR_LATEST_SLICE, item), 0);
  }
  if (const int refusal = change.admit(); refusal < 0) return refusal;
  const ar_name_lock lock(ar, name);
  if (const int refusal = change.begin(); refusal < 0) return refusal;
  return open_for_writing(ar, change, name, type, mode, item);
}

int archive_item_add(archive* ar, ar_name name, uint8_t type, ar_item** item) {
  return archive_item_open(ar, name, type, KIV_O_RDWR | KIV_O_CREAT, item);
}

int archive_item_complete(ar_item* item) {
  ar_item_info& info = item->info;
  ar_item_change change(item, [&info] {
    return kiv_format("archive_item_complete(sid=%u,name=\"%.*s\",item=%" PRIu64 ")", info.slice_id,
                      AR_NAME(info.name), info.data_id);
  });
  if (info.completed && !item->gone) return 0;
  if (const int refusal = change.start(); refusal < 0) return refusal;
  if (item->write_streams > 0) {
    return change.refuse(
        AR_ERR_INVALID_PARAMS,
        kiv_format(": can't complete: has %u opened write streams", item->write_streams));
  }
  info.completed = true;
  return change.finish(ar_item_write_back(item));
}

int archive_item_set_user_value(ar_item* item, std::string_view value) {
  ar_item_info& info = item->info;
  ar_item_change change(item, [&info, &value] {
    return kiv_format("archive_item_set_user_value(sid=%u,name=\"%.*s\",item=%" PRIu64
                      ",user_size=%zu)",
                      info.slice_id, AR_NAME(info.name), info.data_id, value.size());
  });
  if (value.size() > AR_MAX_USER_VALUE_SIZE) {
    ar_item_log(KIV_LOG_ERROR, item->ar,
                "can't set user val for item %" PRIu64 ": size %zu is greater than 1024",
                info.data_id, value.size());
    return AR_ERR_INVALID_PARAMS;
  }
  if (const int refusal = change.start(); refusal < 0) return refusal;
  info.user_value = value;
  info.completed = false;
  item->dirty = true;
  item->ar->settings->features |= AR_FEATURE_USER_VALUES;
  return change.finish(0);
}
