// Stream handles, and the changes that are made through them.
#include <algorithm>

#include "libkiv_io/format.h"
#include "libvornik/archive/items/change.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/stream_handle.h"
#include "libvornik/archive/items/write_queue.h"
#include "libvornik/archive/state/position.h"
#include "libvornik/archive/state/throttle.h"
#include "libvornik/stream.h"

namespace {

constexpr uint8_t MAX_CACHE_LEVEL = 3;

// Whether a handle on the stream would need one more record.
bool needs_record(ar_item* item, uint8_t stream_id) {
  if (stream_id == 0) return false;
  const ar_stream_info* stream = archive_item_get_stream_info(item, stream_id);
  return stream == nullptr ||
         item->ar->items->find(stream->data_id, item->info.slice_id) == nullptr;
}

int mark_modified(ar_item* item, uint8_t stream_id) {
  ar_item_info& info = item->info;
  const auto [entry, is_new] = info.streams.try_emplace(stream_id);
  ar_stream_info& stream = entry->second;
  if (is_new) stream = {.id = stream_id, .data_id = item->ar->position->next_item_id()};
  item->dirty |= !std::exchange(stream.modified, true);
  // The flag alone waits for the next write-back, which spares each small item a map entry.
  if (!is_new && !info.completed && info.notary_id == 0) return 0;
  info.completed = false;
  const int result = ar_item_drop_notary(item);
  return result < 0 ? result : ar_item_write_back(item);
}

// `arguments` stands in the middle of the call.
std::string describe(const char* function, const ar_stream* stream, const std::string& arguments) {
  const ar_item& item = *stream->item;
  return kiv_format("%s(sid=%u,name=\"%.*s\",%s,stream=%u,item=%" PRIu64 ")", function,
                    item.info.slice_id, AR_NAME(item.info.name), arguments.c_str(), item.stream_id,
                    item.info.data_id);
}

std::string describe_range(uint64_t offset, uint64_t length) {
  return kiv_format("offset=%" PRIu64 ",size=%" PRIu64, offset, length);
}

int admit(const ar_item_change& change, const ar_stream* stream, uint64_t offset, uint64_t length) {
  if (!stream->write) return change.refuse(AR_ERR_INVALID_PARAMS, ": stream is open for reading");
  if (ar_range_wraps(offset, length)) return change.refuse(AR_ERR_OUT_OF_RANGE, ": range wraps");
  return change.admit();
}

}  // namespace

int archive_item_get_write_stream(ar_item* item, uint8_t stream_id, ar_stream** stream) {
  ar_item_change change(item, [&info = item->info, stream_id] {
    return kiv_format("archive_item_get_write_stream(sid=%u,name=\"%.*s\",item=%" PRIu64
                      ",stream=%u)",
                      info.slice_id, AR_NAME(info.name), info.data_id, stream_id);
  });
  *stream = nullptr;
  if (const int refusal = change.start(); refusal < 0) return refusal;
  std::unique_ptr<ar_item> spare;
  if (needs_record(item, stream_id)) {
    spare = ar_item_alloc(item->ar);
    if (!spare) return AR_ERR_TOO_MANY_FILES;
  }
  const int result = mark_modified(item, stream_id);
  if (result == 0) {
    *stream = new ar_stream(ar_item_acquire_stream(item, stream_id, std::move(spare)), true);
    ++item->write_streams;
  }
  return change.finish(result);
}

int archive_item_get_read_stream(ar_item* item, uint8_t stream_id, ar_stream** stream) {
  const ar_item_info& info = item->info;
  ar_item_log(KIV_LOG_TRACE, item->ar,
              "archive_item_get_read_stream(name=\"%.*s\",item=%" PRIu64 ",stream=%u)",
              AR_NAME(info.name), info.data_id, stream_id);
  *stream = nullptr;
  if (item->gone || !archive_item_has_stream(item, stream_id)) {
    ar_item_log(KIV_LOG_TRACE, item->ar, "stream %u not present in item %.*s (slice %u)", stream_id,
                AR_NAME(info.name), info.slice_id);
    return AR_ERR_NOT_FOUND;
  }
  ar_item* record = ar_item_acquire_stream(
      item, stream_id, needs_record(item, stream_id) ? ar_item_alloc(item->ar) : nullptr);
  if (record == nullptr) return AR_ERR_TOO_MANY_FILES;
  *stream = new ar_stream(record, false);
  return 0;
}

int archive_stream_close(ar_stream* stream) {
  ar_item* item = stream->item;
  ar_item_log(KIV_LOG_TRACE, item->ar, "archive_stream_close(item=%" PRIu64 ":%p)",
              item->info.data_id, static_cast<void*>(stream));
  if (stream->write) --item->main().write_streams;
  delete stream;
  return archive_item_close(item);
}

ar_item* archive_stream_get_item(const ar_stream* stream) { return &stream->item->main(); }
const ar_item_info* archive_stream_get_info(const ar_stream* stream) { return &stream->item->info; }
uint64_t archive_stream_get_size(const ar_stream* stream) { return stream->item->info.size; }
archive* archive_stream_get_ar(const ar_stream* stream) { return stream->item->ar; }
kiv_process* archive_stream_get_proc(const ar_stream* stream) { return stream->item->ar->process; }

uint32_t archive_stream_get_write_queue_size(const ar_stream* stream) {
  return stream->item->queue.size + stream->item->segment_bytes;
}

int archive_stream_write(ar_stream* stream, uint64_t offset, const void* buffer, uint32_t length,
                         uint8_t cache_level) {
  return archive_stream_write_shbuf(stream, offset, buffer, length, nullptr, cache_level);
}

int archive_stream_write_shbuf(ar_stream* stream, uint64_t offset, const void* buffer,
                               uint32_t length, std::shared_ptr<const void> owner,
                               uint8_t cache_level) {
  ar_item* item = stream->item;
  ar_item_change change(item, [&] {
    return describe("archive_stream_write", stream, describe_range(offset, length));
  });
  if (cache_level > MAX_CACHE_LEVEL) {
    return change.refuse(AR_ERR_INVALID_PARAMS, kiv_format(": no cache level %u", cache_level));
  }
  if (const int refusal = admit(change, stream, offset, length); refusal < 0) return refusal;
  if (length == 0) return 0;
  archive_write_throttle(item->ar);
  if (const int refusal = change.begin(); refusal < 0) return refusal;
  const std::span bytes(static_cast<const uint8_t*>(buffer), length);
  change.finish(ar_item_write(item, offset, bytes, owner, cache_level));
  return archive_get_write_error(item->ar);
}

int archive_stream_flush(ar_stream* stream) {
  ar_item* item = stream->item;
  const ar_transaction transaction(item->ar);
  const ar_lock link(item->ar->locks->links, item->main().info.data_id);
  ar_item_flush_locked(item, false);
  return archive_get_write_error(item->ar);
}

int archive_stream_truncate(ar_stream* stream, uint64_t size) {
  ar_item* item = stream->item;
  ar_item_change change(item, [&] {
    return describe("archive_stream_truncate", stream, kiv_format("size=%" PRIu64, size));
  });
  if (const int refusal = admit(change, stream, 0, size); refusal < 0) return refusal;
  if (const int refusal = change.begin(); refusal < 0) return refusal;
  change.finish(archive_item_truncate_locked(item, size));
  return archive_get_write_error(item->ar);
}

int archive_stream_punch_hole(ar_stream* stream, uint64_t offset, uint64_t length) {
  ar_item* item = stream->item;
  ar_item_change change(item, [&] {
    return describe("archive_stream_punch_hole", stream, describe_range(offset, length));
  });
  if (const int refusal = admit(change, stream, offset, length); refusal < 0) return refusal;
  if (const int refusal = change.begin(); refusal < 0) return refusal;
  return change.finish(ar_item_punch(item, offset, std::min(offset + length, item->info.size)));
}
