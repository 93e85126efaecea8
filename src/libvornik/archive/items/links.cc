// Further names and new names for items.
#include <algorithm>

#include "libkiv_io/format.h"
#include "libvornik/archive/items/change.h"
#include "libvornik/archive/items/held_version.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/names.h"
#include "libvornik/archive/items/record.h"
#include "libvornik/archive/items/versions.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/item.h"
#include "libvornik/maps/link_map.h"
#include "libvornik/maps/name_map.h"

namespace {

// 1 if the current slice has written the name, 0 if it is free or older.
int is_taken(archive* ar, ar_name name) {
  ar_item_info info;
  const int found = ar_item_query(ar, name, AR_LATEST_SLICE, &info);
  if (found <= 0) return found;
  if (info.name != name) return AR_ERR_EXISTS;
  return info.slice_id == ar_current_slice_id(ar) ? 1 : 0;
}

int fate_of(ar_held_version& version) {
  return version.is_current() ? ar_held_version::JOINS : version.compare_with_current_slice();
}

// Makes the copy that a version needs if its data ids have gone on without it.
int copy_if_diverged(ar_held_version& version, int fate) {
  if (fate != ar_held_version::DIVERGED) return 0;
  version.info.linked = false;
  return version.duplicate();
}

int add_link(archive* ar, ar_held_version& source, int fate, ar_name new_name) {
  int result = copy_if_diverged(source, fate);
  if (result < 0) return result;
  // An open record of the older version must stay as it is.
  ar_item_info& value = fate == ar_held_version::ALONE ? source.info : source.value();
  if (fate == ar_held_version::ALONE) value.linked = true;
  result = ar_item_add_name(ar, &value, new_name);
  if (result == 0) ++ar->slices->current().items_added;
  return result;
}

// Whether all that the item's other names say of it stays true when one of them is renamed.
bool suits_other_names(const ar_item_info& value, const ar_item* open) {
  const auto is_modified = [](const auto& stream) { return stream.second.modified; };
  return value.linked && std::ranges::none_of(value.streams, is_modified) &&
         (open == nullptr || !open->dirty);
}

// The name's entries are of the current slice, and so is the notary reference.
int move_name(archive* ar, ar_held_version& source, ar_name new_name) {
  const ar_item_info& old = source.info;
  int result = link_map_del(ar->maps->links, old.data_id, old.slice_id, old.name);
  if (result == 0) result = link_map_add(ar->maps->links, old.data_id, old.slice_id, new_name);
  if (result < 0) return result;
  ar_item* open = source.record();
  if (open != nullptr) ar_item_replace_name(open, old.name, new_name);
  ar_item_info& value = source.value();
  // Otherwise n renames would write n squared entries.
  if (suits_other_names(value, open)) return ar_item_write_entry(ar, value, new_name);
  value.linked = false;
  streams_reset_modified(&value.streams);
  return ar_item_update_links(ar, &value);
}

int rename(archive* ar, ar_held_version& source, bool was_current, int fate, ar_name new_name) {
  int result = copy_if_diverged(source, fate);
  if (result < 0) return result;
  if (was_current || fate == ar_held_version::DIVERGED) {
    result = move_name(ar, source, new_name);
  } else if (fate == ar_held_version::JOINS) {
    result = ar_item_add_name(ar, &source.value(), new_name);
  } else {
    source.info.linked = false;
    streams_reset_modified(&source.info.streams);
    result = ar_item_add_name(ar, &source.info, new_name);
  }
  if (result < 0) return result;
  result = lsm_item_name_add_deleted(ar->maps->items, source.info.name, ar_current_slice_id(ar));
  if (result == 0) ++ar->slices->current().items_changed;
  return result;
}

ar_item_change::call_text describe(const char* function, archive* ar, ar_name from, ar_name to) {
  return [=] {
    return kiv_format("%s(sid=%u,src-name=\"%.*s\",dst-name=\"%.*s\")", function,
                      ar_current_slice_id(ar), AR_NAME(from), AR_NAME(to));
  };
}

}  // namespace

int archive_item_link(archive* ar, ar_name new_name, ar_name existing_name) {
  ar_item_change change(ar, describe("archive_item_link", ar, existing_name, new_name));
  if (!archive_item_name_is_valid(ar, new_name) || !ar_name_can_be_looked_up(ar, existing_name)) {
    return AR_ERR_INVALID_PARAMS;
  }
  if (const int refusal = change.admit(); refusal < 0) return refusal;
  if (new_name == existing_name) return change.refuse(AR_ERR_INVALID_PARAMS, ": names are equal");
  const ar_name_lock lock(ar, new_name, existing_name);
  if (const int refusal = change.begin(); refusal < 0) return refusal;

  ar_held_version source(ar);
  const int found = source.look_up(existing_name);
  if (found == 0 || found == AR_ERR_EXISTS) return AR_ERR_NOT_FOUND;
  const int fate = found < 0 ? found : fate_of(source);
  if (fate < 0) {
    ar_item_log(KIV_LOG_ERROR, ar, "item_link: source name (%.*s) lookup err=%d (%s)",
                AR_NAME(existing_name), fate, ar_strerror(fate));
    return fate;
  }
  const int taken = is_taken(ar, new_name);
  if (taken < 0) {
    ar_item_log(KIV_LOG_ERROR, ar, "item_link: link name (%.*s) lookup err=%d (%s)",
                AR_NAME(new_name), taken, ar_strerror(taken));
    return taken;
  }
  if (taken > 0) {
    ar_item_log(KIV_LOG_ERROR, ar,
                "can't add link to '%.*s' in slice %u: item was created in same slice",
                AR_NAME(new_name), ar_current_slice_id(ar));
    return AR_ERR_INVALID_PARAMS;
  }
  return change.finish(add_link(ar, source, fate, new_name));
}

int archive_item_rename(archive* ar, ar_name new_name, ar_name old_name) {
  ar_item_change change(ar, describe("archive_item_rename", ar, old_name, new_name));
  if (!archive_item_name_is_valid(ar, new_name) || !ar_name_can_be_looked_up(ar, old_name)) {
    return AR_ERR_INVALID_PARAMS;
  }
  if (const int refusal = change.admit(); refusal < 0) return refusal;
  if (new_name == old_name) {
    ar_item_log(KIV_LOG_ERROR, ar, "attempt to rename item '%.*s' into itself", AR_NAME(old_name));
    return AR_ERR_INVALID_PARAMS;
  }
  const ar_name_lock lock(ar, new_name, old_name);
  if (const int refusal = change.begin(); refusal < 0) return refusal;

  ar_held_version source(ar);
  const int found = source.look_up(old_name);
  if (found == 0 || found == AR_ERR_EXISTS) {
    ar_item_log(KIV_LOG_ERROR, ar, "attempt to rename item '%.*s' that doesn't exist",
                AR_NAME(old_name));
    return AR_ERR_NOT_FOUND;
  }
  if (found > 0 && !source.info.completed) {
    ar_item_log(KIV_LOG_ERROR, ar, "attempt to rename incomplete item '%.*s'", AR_NAME(old_name));
    return AR_ERR_NOT_FOUND;
  }
  const bool was_current = source.is_current();
  const int fate = found < 0 ? found : fate_of(source);
  if (fate < 0) {
    ar_item_log(KIV_LOG_ERROR, ar, "item rename failed due to lookup err %d(%s) (name=%.*s)", fate,
                ar_strerror(fate), AR_NAME(old_name));
    return fate;
  }
  const int taken = is_taken(ar, new_name);
  if (taken < 0) {
    ar_item_log(KIV_LOG_ERROR, ar, "failed to rename item due to lookup err=%d(%s) (name=%.*s)",
                taken, ar_strerror(taken), AR_NAME(new_name));
    return taken;
  }
  if (taken > 0) {
    ar_item_log(KIV_LOG_ERROR, ar,
                "can't rename '%.*s' to '%.*s' in slice %u: item was created in same slice",
                AR_NAME(old_name), AR_NAME(new_name), ar_current_slice_id(ar));
    return AR_ERR_INVALID_PARAMS;
  }
  return change.finish(rename(ar, source, was_current, fate, new_name));
}
