// Deleting items and streams, and taking back what the current slice did to an item.
#include <map>
#include <vector>

#include "libkiv_io/format.h"
#include "libvornik/archive/items/change.h"
#include "libvornik/archive/items/extents.h"
#include "libvornik/archive/items/held_version.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/names.h"
#include "libvornik/archive/items/record.h"
#include "libvornik/archive/items/versions.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/item.h"
#include "libvornik/item_list.h"
#include "libvornik/maps/link_map.h"
#include "libvornik/maps/name_map.h"
#include "libvornik/maps/notary_map.h"

namespace {

constexpr uint32_t CHILDREN_PER_BATCH = 1000;

int remove_unfinished_data(archive* ar, uint64_t main_data_id, const ar_streams_info& streams) {
  for (const auto& [id, stream] : streams) {
    const int result = ar_rm_unfinished_extents(ar, main_data_id, stream.data_id, 0);
    if (result < 0) return result;
  }
  return 0;
}

// What follows the end of an item's last name in the current slice.
int release_item(archive* ar, const ar_item_info& info) {
  if (ar_item* open = ar->items->find(info.data_id, info.slice_id)) {
    for (ar_item* record : ar_item_records(open)) ar_item_flush_locked(record, false);
    for (ar_item* record : ar_item_records(open)) record->abandon();
  }
  const int result = remove_unfinished_data(ar, info.data_id, info.streams);
  if (result < 0 || info.notary_id == 0) return result;
  return lsm_notary_item_del(ar->maps->notary, info.notary_id);
}

int hide_name(archive* ar, ar_name name) {
  const int result = lsm_item_name_add_deleted(ar->maps->items, name, ar_current_slice_id(ar));
  if (result == 0) ++ar->slices->current().items_removed;
  return result;
}

int remove_current_entry(archive* ar, const ar_held_version& version) {
  const ar_item_info& info = version.info;
  std::vector<std::string> others;
  int result = archive_item_rm_name(ar, info.name, info.slice_id, info.data_id);
  if (result == 0) result = ar_item_names(ar, info.data_id, info.slice_id, &others, 1);
  if (result == 0 && others.empty()) result = release_item(ar, info);
  if (result < 0) return result;
  if (ar_item* open = version.record()) ar_item_replace_name(open, info.name, others.front());

  ar_slice& slice = ar->slices->current();
  if (slice.base_id == slice.id) {
    ++slice.items_removed;
    return 0;
  }
  ar_item_info older;
  const int shows_again = ar_item_query_range(ar, info.name, slice.base_id, slice.id, &older);
  return shows_again > 0 ? hide_name(ar, info.name) : shows_again;
}

ar_item_change::call_text describe_deletion(archive* ar, ar_name name, bool recursive) {
  return [=] {
    return kiv_format("archive_item_del(sid=%u,name=\"%.*s\",recursive=%u)",
                      ar_current_slice_id(ar), AR_NAME(name), recursive);
  };
}

// 1, or 0 if the name is not there.
int delete_name(archive* ar, ar_name name, bool recursive) {
  ar_item_change change(ar, describe_deletion(ar, name, recursive));
  if (!ar_name_can_be_looked_up(ar, name)) return AR_ERR_INVALID_PARAMS;
  if (const int refusal = change.admit(); refusal < 0) return refusal;
  const ar_name_lock lock(ar, name);
  if (const int refusal = change.begin(); refusal < 0) return refusal;

  ar_held_version version(ar);
  const int found = version.look_up(name);
  if (found == 0 || found == AR_ERR_EXISTS) return 0;
  if (found < 0) {
    ar_item_log(KIV_LOG_ERROR, ar, "item del failed due to lookup err %d (%s) (name=%.*s)", found,
                ar_strerror(found), AR_NAME(name));
    return found;
  }
  const ar_item* open = version.is_current() ? version.record() : nullptr;
  if (open != nullptr && open->write_streams > 0) {
    ar_item_log(KIV_LOG_DEBUG, ar, "attempt to delete item '%.*s' that has %u write streams opened",
                AR_NAME(name), open->write_streams);
    return AR_ERR_INVALID_PARAMS;
  }
  const int result =
      change.finish(version.is_current() ? remove_current_entry(ar, version) : hide_name(ar, name));
  return result < 0 ? result : 1;
}

int ar_item_del_children(archive* ar, const std::string& name, uint64_t* deleted) {
  ar_item_list list{.parent_name = name + '/', .show_incomplete = true, .show_children = true};
  ar_item_batch batch{.capacity = CHILDREN_PER_BATCH};
  int more = ar_item_list_start(ar, &list);
  while (more > 0) {
    archive_item_batch_add(&batch, &list.item);
    more = ar_item_list_next(&list);
    if (more < 0 || (more > 0 && batch.items.size() < batch.capacity)) continue;
    uint32_t processed = 0;
    const int result = archive_item_del_batch(ar, &batch, &processed);
    *deleted += processed;
    if (result < 0) return result;
    archive_item_batch_cleanup(&batch);
  }
  if (more < 0) {
    ar_item_log(KIV_LOG_ERROR, ar,
                "ar_item_del_chidren(name=\"%.*s\") failed due to child iteration err %d (%s)",
                AR_NAME(name), more, ar_strerror(more));
  }
  return more;
}

// Copies that were made for names of the base, by the data id that those have there.
using base_copies = std::map<uint64_t, uint64_t>;

int restore_from_base(archive* ar, ar_item_info version, base_copies& copies) {
  uint64_t& copy_id = copies[version.data_id];
  if (copy_id != 0) {
    // The copy has a name already, so others may be at work on it.
    const ar_lock link(ar->locks->links, copy_id);
    ar_item_info copy;
    const int found = ar_item_current_value(ar, copy_id, &copy);
    if (found != 0) return found < 0 ? found : ar_item_add_name(ar, &copy, version.name);
  }
  const int result = ar_duplicate_item(ar, &version);
  copy_id = version.data_id;
  return result;
}

// Beneath a differential's entry may lie that of an incremental, which it does not build on. Then
// the entry is replaced, in one step since the name is not locked, and this gives 1.
int cover_incrementals(archive* ar, ar_name name, base_copies& copies) {
  const ar_slice slice = ar->slices->current();
  if (slice.type != AR_SLICE_DIFFERENTIAL) return 0;
  ar_item_info beneath;
  ar_item_info base;
  const int is_beneath = ar_item_query_range(ar, name, slice.base_id, slice.id - 1, &beneath);
  if (is_beneath < 0) return is_beneath;
  const int in_base = ar_item_query_range(ar, name, slice.base_id, slice.base_id, &base);
  if (in_base < 0) return in_base;
  if (is_beneath == in_base && (in_base == 0 || beneath.slice_id == base.slice_id)) return 0;
  const int result = in_base > 0 ? restore_from_base(ar, std::move(base), copies)
                                 : lsm_item_name_add_deleted(ar->maps->items, name, slice.id);
  return result < 0 ? result : 1;
}

int remove_all_names(archive* ar, const ar_item_info& info) {
  std::vector<std::string> names;
  if (const int result = ar_item_names(ar, info.data_id, info.slice_id, &names); result < 0) {
    return result;
  }
  base_copies copies;
  for (const std::string& name : names) {
    const int covered = cover_incrementals(ar, name, copies);
    if (covered < 0) return covered;
    const int result = covered > 0
                           ? link_map_del(ar->maps->links, info.data_id, info.slice_id, name)
                           : archive_item_rm_name(ar, name, info.slice_id, info.data_id);
    if (result < 0) return result;
  }
  return release_item(ar, info);
}

int undo(ar_item* item) {
  const ar_item_info& info = item->info;
  archive* ar = item->ar;
  ar_item_change change(
      item, [&info] { return kiv_format("archive_item_undo(item=%" PRIu64 ")", info.data_id); },
      KIV_LOG_DEBUG);
  const auto refuse = [&](int code, const std::string& reason) {
    ar_item_log(KIV_LOG_ERROR, ar, "archive_item_undo(name=\"%.*s\",item=%" PRIu64 ") failed: %s",
                AR_NAME(info.name), info.data_id, reason.c_str());
    return code;
  };
  if (const int error = archive_get_write_error(ar); error < 0) {
    return refuse(error, kiv_format("close finished with error %d", error));
  }
  const auto refuse_shared = [&] {
    return refuse(AR_ERR_INVALID_PARAMS,
                  kiv_format("must have single owner, actual: %u", item->refs));
  };
  if (item->refs != 1) return refuse_shared();
  if (const uint32_t current = ar_current_slice_id(ar); info.slice_id != current) {
    return refuse(
        AR_ERR_NOT_CURRENT_SLICE,
        kiv_format("item slice_id %u is not equal to current %u", info.slice_id, current));
  }
  if (const int refusal = change.start(); refusal < 0) return refusal;
  // Somebody may have opened it during the wait for the locks.
  return item->refs != 1 ? refuse_shared() : change.finish(remove_all_names(ar, info));
}

}  // namespace

int archive_item_del(archive* ar, ar_name name, bool recursive) {
  if (recursive && archive_get_plain_sort(ar)) {
    ar_item_log(KIV_LOG_ERROR, ar,
                "archive_item_del(): recursive calls with PLAIN_SORT archives are disabled");
    return AR_ERR_INVALID_PARAMS;
  }
  const std::string own_name(name);  // It may be the name of a record, which can change.
  int result = delete_name(ar, own_name, recursive);
  if (result == 0) {
    ar_item_log(KIV_LOG_DEBUG, ar, "attempt to delete item '%.*s' that doesn't exist",
                AR_NAME(own_name));
    return AR_ERR_NOT_FOUND;
  }
  if (result < 0) return result;
  uint64_t deleted = 1;
  const bool has_room_for_children = own_name.size() < AR_MAX_NAME_LENGTH;
  result = recursive && has_room_for_children ? ar_item_del_children(ar, own_name, &deleted) : 0;
  ar_item_log(KIV_LOG_TRACE, ar,
              "archive_item_del(name=\"%.*s\"): done: rc=%d, items deleted=%" PRIu64,
              AR_NAME(own_name), result, deleted);
  return result;
}

int archive_item_del_batch(archive* ar, const ar_item_batch* batch, uint32_t* processed) {
  if (processed != nullptr) *processed = 0;
  // Each name is looked up again: what the batch says of it may be out of date.
  for (const ar_item_info& info : batch->items) {
    if (const int result = delete_name(ar, info.name, false); result < 0) return result;
    if (processed != nullptr) ++*processed;
  }
  return 0;
}

int archive_item_del_stream(ar_item* item, uint8_t stream_id) {
  ar_item_info& info = item->info;
  archive* ar = item->ar;
  ar_item_change change(item, [&info, stream_id] {
    return kiv_format("archive_item_del_stream(name=\"%.*s\",item=%" PRIu64 ",stream=%u)",
                      AR_NAME(info.name), info.data_id, stream_id);
  });
  if (stream_id == 0) {
    ar_item_log(KIV_LOG_ERROR, ar,
                "archive_item_del_stream(name=\"%.*s\", stream=0): to delete main stream use "
                "archive_item_del()",
                AR_NAME(info.name));
    return AR_ERR_INVALID_PARAMS;
  }
  if (info.slice_id != ar_current_slice_id(ar)) {
    ar_item_log(KIV_LOG_ERROR, ar,
                "archive_item_del_stream(sid=%u,name=\"%.*s\",stream=%u), cur_slice = %u: item is "
                "not from current slice",
                info.slice_id, AR_NAME(info.name), stream_id, ar_current_slice_id(ar));
    return AR_ERR_NOT_CURRENT_SLICE;
  }
  if (const int refusal = change.start(); refusal < 0) return refusal;
  const ar_stream_info* stream = archive_item_get_stream_info(item, stream_id);
  if (stream == nullptr) return change.refuse(AR_ERR_NOT_FOUND, " failed: no such stream");
  if (ar->items->find(stream->data_id, info.slice_id) != nullptr) {
    return change.refuse(
        AR_ERR_INVALID_PARAMS,
        kiv_format(" failed: can't delete opened stream (item=%" PRIu64 ")", stream->data_id));
  }

  ar_streams_info removed;
  removed.insert(info.streams.extract(stream_id));
  info.completed = false;
  const int result = remove_unfinished_data(ar, info.data_id, removed);
  return change.finish(result < 0 ? result : ar_item_write_back(item));
}

int archive_item_undo(ar_item* item) {
  const int result = undo(item);
  const int closed = archive_item_close(item);
  return result < 0 ? result : closed;
}
