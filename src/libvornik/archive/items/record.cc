#include "libvornik/archive/items/record.h"

#include <cinttypes>

#include "libkiv_io/bug.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/versions.h"
#include "libvornik/archive/items/write_queue.h"
#include "libvornik/archive/segments/segments.h"
#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/state/named_locks.h"
#include "libvornik/archive/state/throttle.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/maps/notary_map.h"

ar_item::ar_item(archive* its_archive) : ar(its_archive) {
  ++ar->items->open_count_;
  ++ar_global_stats().items;
}

ar_item::~ar_item() {
  KIV_ASSERT(bufqueue_empty(queue) && segments.empty() && write_streams == 0);
  abandon();
  --ar->items->open_count_;
  --ar_global_stats().items;
}

void ar_item::enter() {
  ar_item_log(KIV_LOG_TRACE, ar, "item open %.*s -> (item=%" PRIu64 ", sid=%u, stream_id=%u)",
              AR_NAME(info.name), info.data_id, info.slice_id, stream_id);
  KIV_ASSERT(ar->items->records_.try_emplace({info.data_id, info.slice_id}, this).second);
  gone = false;
}

void ar_item::abandon() {
  if (!gone) ar->items->records_.erase({info.data_id, info.slice_id});
  gone = true;
  dirty = false;
}

void ar_item::set_size(uint64_t size) {
  info.size = main().info.streams.at(stream_id).size = size;
  main().dirty = true;
}

std::unique_ptr<ar_item> ar_item_alloc(archive* ar) {
  return ar->items->open_count() < AR_MAX_OPEN_ITEMS ? std::make_unique<ar_item>(ar) : nullptr;
}

ar_item* ar_item_acquire(archive* ar, ar_item_info info, std::unique_ptr<ar_item> spare) {
  if (ar_item* open = ar->items->find(info.data_id, info.slice_id)) return ar_item_get(open);
  if (!spare) return nullptr;
  spare->info = std::move(info);
  spare->enter();
  return spare.release();
}

ar_item* ar_item_acquire_stream(ar_item* item, uint8_t stream_id, std::unique_ptr<ar_item> spare) {
  if (stream_id == 0) return ar_item_get(item);
  const ar_item_info& info = item->info;
  const ar_stream_info& stream = info.streams.at(stream_id);
  if (ar_item* open = item->ar->items->find(stream.data_id, info.slice_id)) {
    return ar_item_get(open);
  }
  if (!spare) return nullptr;
  spare->main_item = ar_item_get(item);
  spare->stream_id = stream_id;
  spare->info = {.name = info.name,
                 .type = info.type,
                 .slice_id = info.slice_id,
                 .linked = info.linked,
                 .data_id = stream.data_id,
                 .size = stream.size,
                 .notary_id = info.notary_id};
  spare->enter();
  return spare.release();
}

std::vector<ar_item*> ar_item_records(ar_item* item) {
  std::vector<ar_item*> records;
  for (const auto& [id, stream] : item->info.streams) {
    ar_item* open = item->ar->items->find(stream.data_id, item->info.slice_id);
    if (open != nullptr) records.push_back(open);
  }
  return records;
}

void ar_item_replace_name(ar_item* item, ar_name old_name, ar_name new_name) {
  for (ar_item* record : ar_item_records(item)) {
    if (record->info.name == old_name) record->info.name = new_name;
  }
  item->sole_name = false;
}

int ar_item_write_back(ar_item* item) {
  KIV_ASSERT(item->main_item == nullptr);
  item->dirty = false;
  return ar_item_update_links(item->ar, &item->info);
}

int ar_item_drop_notary(ar_item* item) {
  const uint64_t id = std::exchange(item->info.notary_id, 0);
  return id != 0 ? lsm_notary_item_del(item->ar->maps->notary, id) : 0;
}

bool ar_item_flush_locked(ar_item* item, bool sync) {
  const bool writes_back = sync && item->dirty && archive_get_write_error(item->ar) == 0;
  if (writes_back) archive_set_write_error(item->ar, ar_item_write_back(item));
  if (bufqueue_empty(item->queue) && item->segments.empty()) return writes_back;
  ar_item_flush_queue(item, true);
  ar_item_flush_seg_queue(item);
  return true;
}

bool ar_item_put(ar_item* item) {
  bool written = false;
  while (item != nullptr) {
    // Somebody may take a reference while the flush waits, but nobody can write.
    if (item->refs == 1) written |= ar_item_flush_locked(item, true);
    if (--item->refs > 0) break;
    delete std::exchange(item, item->main_item);
  }
  return written;
}

int archive_item_close(ar_item* item) {
  archive* ar = item->ar;
  if (item->refs > 1) {
    --item->refs;
  } else {
    ar_transaction transaction(ar);
    const ar_lock link(ar->locks->links, item->main().info.data_id);
    if (ar_item_put(item)) transaction.finish(0);
  }
  return archive_get_write_error(ar);
}

void archive_flush_items(archive* ar, bool final) {
  for (const auto& [key, item] : ar->items->records_) ar_item_flush_locked(item, final);
  ar->items->last_taken_data_id = 0;
  if (final) {
    ar->segments->drain();
  } else {
    ar->segments->hand_on_all_shared();
  }
}

void ar_item_inc_seq(archive* ar, uint64_t data_id) {
  if (ar_item* item = ar->items->find(data_id, ar_current_slice_id(ar))) ++item->generation;
}

bool archive_has_opened_items(const archive* ar) {
  return ar->items.at_any_time()->open_count() > 0;
}

archive* archive_item_get_ar(const ar_item* item) { return item->ar; }
kiv_process* archive_item_get_proc(const ar_item* item) { return item->ar->process; }
const ar_item_info* archive_item_get_info(const ar_item* item) { return &item->info; }
ar_name archive_item_get_name(const ar_item* item) { return item->info.name; }
uint8_t archive_item_get_type(const ar_item* item) { return item->info.type; }
uint64_t archive_item_get_size(const ar_item* item) { return item->info.size; }
bool archive_item_is_dirty(const ar_item* item) { return item->dirty; }

const ar_stream_info* archive_item_get_stream_info(const ar_item* item, uint8_t stream_id) {
  const auto found = item->info.streams.find(stream_id);
  return found != item->info.streams.end() ? &found->second : nullptr;
}

bool archive_item_has_stream(const ar_item* item, uint8_t stream_id) {
  return item->info.streams.contains(stream_id);
}
