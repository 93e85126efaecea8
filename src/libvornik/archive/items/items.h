// An archive's open items, and what the rest of the archive asks of its items.
//
// Locks are taken in this order: names (the shorter first), the transaction, the link lock of an
// item's main data id, the data-map lock, a segment's lock. Every change of an item, to its bytes
// too, holds the link lock.
#pragma once

#include <cstdint>
#include <map>
#include <utility>

#include "libvornik/item.h"

// The member `items` of an archive.
class ar_items {
 public:
  // Records of items and of their further streams.
  uint32_t open_count() const { return open_count_; }

  // While it is set, opening or changing an item is AR_ERR_INVALID_PARAMS. For work that rewrites
  // the maps inside a transaction, which keeps no other writer out.
  void set_frozen(bool frozen) {
    frozen_ = frozen;
    ++epoch_;
  }
  bool frozen() const { return frozen_; }
  // 0 until the first such work. What was read in one epoch may have gone in the next.
  uint64_t epoch() const { return epoch_; }
  // The same for changes alone: items can still be opened for reading.
  void set_changes_barred(bool barred) { changes_barred_ = barred; }
  bool changes_barred() const { return changes_barred_ || frozen_; }

  // The open record of a stream's data id in a slice, or null. Takes no reference.
  ar_item* find(uint64_t data_id, uint32_t slice_id) const {
    const auto found = records_.find({data_id, slice_id});
    return found != records_.end() ? found->second : nullptr;
  }

  // The stream whose segments went to the writer last. It need not gather a run first.
  uint64_t last_taken_data_id = 0;

 private:
  friend struct ar_item;
  friend void archive_flush_items(archive* ar, bool final);

  std::map<std::pair<uint64_t, uint32_t>, ar_item*> records_;
  uint32_t open_count_ = 0;
  uint64_t epoch_ = 0;
  bool frozen_ = false;
  bool changes_barred_ = false;
};

// Cuts what every open stream has buffered, and hands its segments and all shared ones to the
// writer. With `final` it also writes changed records to the name map and waits for the writer. A
// failure becomes the write error. The caller holds the transaction lock for writing.
void archive_flush_items(archive* ar, bool final);

// Tells the readers of a data id in the current slice that its extents have changed. Never waits.
void ar_item_inc_seq(archive* ar, uint64_t data_id);

// The upgrade from versions below 3, inside its transaction: marks the items that have several
// names in the open slice as linked.
int ar_upgrade_link_flags(archive* ar);
