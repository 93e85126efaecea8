// The record of an open item, or of one of its further streams. There is one for each data id and
// slice, however often and under whichever name it is opened.
//
// Records end only inside a transaction and under their item's link lock, so whoever holds that
// lock, or keeps transactions out, needs no reference.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "libkiv_io/bufqueue.h"
#include "libvornik/item.h"

struct ar_item {
  // Counts as open from now on, but cannot be found before `enter`.
  explicit ar_item(archive* its_archive);
  ar_item(const ar_item&) = delete;
  ar_item& operator=(const ar_item&) = delete;
  ~ar_item();

  void enter();
  // The item has lost its last name: the record cannot be found, and writes nothing back.
  void abandon();

  ar_item& main() { return main_item != nullptr ? *main_item : *this; }
  void set_size(uint64_t size);
  uint64_t queue_end() const { return queue_offset + queue.size; }

  archive* const ar;
  ar_item* main_item = nullptr;  // Of a further stream, which holds a reference on it.
  uint32_t refs = 1;
  // `data_id` and `size` are this stream's. Only a main record has the rest up to date.
  ar_item_info info;
  uint8_t stream_id = 0;
  bool gone = true;
  // Raised with every change of the stream's extents.
  uint64_t generation = 0;

  // Of a main record.
  uint32_t write_streams = 0;
  bool dirty = false;      // `info` is newer than the name map.
  bool sole_name = false;  // The hard-link map is known to have no other name than `info.name`.

  // Contiguous bytes of one cache level that are not cut into chunks yet.
  bufqueue queue;
  uint64_t queue_offset = 0;
  uint8_t cache_level = 0;
  bool own_segment = false;     // Small chunks, too, get segments of their own.
  bool has_lost_bytes = false;  // A failure has dropped the queue.
  // Own segments that are not handed to the writer yet.
  std::vector<uint64_t> segments;
  uint32_t segment_bytes = 0;
};

// Room for one more record, or null at the limit.
std::unique_ptr<ar_item> ar_item_alloc(archive* ar);

inline ar_item* ar_item_get(ar_item* item) {
  ++item->refs;
  return item;
}

// A reference on the version's record. If it is not open, `spare` becomes it; null without one.
ar_item* ar_item_acquire(archive* ar, ar_item_info info, std::unique_ptr<ar_item> spare);
// The same for one of the item's streams.
ar_item* ar_item_acquire_stream(ar_item* item, uint8_t stream_id, std::unique_ptr<ar_item> spare);

// The item's open records, the main one first.
std::vector<ar_item*> ar_item_records(ar_item* item);
// For a name that has left the item: the records that go by it take another.
void ar_item_replace_name(ar_item* item, ar_name old_name, ar_name new_name);

// These need a transaction and the link lock, and tell whether they had anything to write. A
// failure becomes the write error.

// Cuts the whole queue and hands the segments on. With `sync` it writes a dirty record back first.
bool ar_item_flush_locked(ar_item* item, bool sync);
// Drops a reference; the last flushes the record and ends it.
bool ar_item_put(ar_item* item);

// Writes a main record to its names at once.
int ar_item_write_back(ar_item* item);
// Takes a main record out of the notary's tree. The caller writes it back.
int ar_item_drop_notary(ar_item* item);
