// The slices' records, and the sizes and counters that go with them.
//
// The open slice's record changes with every item, so it lives here and reaches the slice map only
// with a commit and at its finish; the queries know that. Whatever changes a map runs inside the
// caller's transaction, or under the commit locks.
#pragma once

#include <cstdint>

#include "libkiv_io/locks.h"
#include "libvornik/archive/format/header.h"
#include "libvornik/slice.h"

// Bytes, or a change of them.
struct ar_size_totals {
  int64_t user = 0;        // The lengths of all data extents.
  int64_t compressed = 0;  // The pages of each shared segment once, of each own one per extent.
  int64_t data = 0;        // The pages of all segments.
};

// The member `slices` of an archive.
class ar_slices {
 public:
  explicit ar_slices(archive& ar) : ar_(ar) {}

  // The loads give AR_ERR_CORRUPTED for fields that contradict each other.
  ar_hdr_slices save() const;
  int load(const ar_hdr_slices& stored);

  ar_hdr_sizes save_sizes() const;
  int load_sizes(const ar_hdr_sizes& stored);

  // The open slice; its id is 0 if there is none. The items count themselves in it.
  ar_slice& current() { return current_; }
  // The newest slice that is finished and not removed; likewise.
  const ar_slice& last() const { return last_; }
  // With the open slice, without removed ones.
  uint32_t count() const { return count_; }
  uint32_t next_id() const { return next_id_; }
  const ar_size_totals& sizes() const { return sizes_; }

  // Adds to the archive's sizes and to the open slice's; nothing is negative. Never waits.
  void grow(const ar_size_totals& more);

  // Orders the extents of the open slice.
  uint64_t next_extent_seq() { return ++extent_seq_; }
  uint64_t next_segment_id() { return ++last_segment_id_; }
  uint64_t last_segment_id() const { return last_segment_id_; }
  void skip_segment_ids(uint32_t count) { last_segment_id_ += count; }

  // False for a segment that lies before the start of the chain, or that a differential skips.
  bool may_deduplicate_with(uint64_t segment_id) const;
  void start_full_chain();
  void start_differential_chain(const ar_slice& base);

  // Stores the record under the next id as the open slice. Its base is itself if `base_id` is 0.
  int open(ar_slice slice);
  int finish(uint64_t time_ms);

  // For removal: write and drop a record of the slice map, and then find the counts and the open
  // and the last slice anew.
  int store(const ar_slice& slice);
  int erase(uint32_t slice_id);
  int recount();

  // Serialises the operations that create, finish, remove and export slices. It comes before every
  // other lock; queries do not take it.
  kiv_co_mutex mutex;

 private:
  friend int ar_slice_update_stats(archive* ar, ar_slice* slice, const ar_size_totals& change);
  friend int ar_slice_update_last_segment(archive* ar);
  friend int ar_slice_compat_set_last_segment(archive* ar);
  friend int ar_slice_compat_sum_sizes(archive* ar);

  archive& ar_;
  ar_slice current_;
  ar_slice stored_current_;  // What the slice map has of it; of id 0 if that is not known.
  ar_slice last_;
  uint32_t next_id_ = 1;
  uint32_t count_ = 0;
  uint32_t removed_count_ = 0;  // Of records that are kept for the slices above them.
  uint32_t spare_ = 0;          // A header field that is only carried along.
  uint64_t extent_seq_ = 0;
  uint64_t last_segment_id_ = 0;
  uint64_t full_begin_seg_id_ = 0;
  uint64_t full_end_seg_id_ = 0;
  uint64_t diff_begin_seg_id_ = 0;
  ar_size_totals sizes_;
};

// The open slice's id, else that of the last, else 0.
uint32_t ar_slice_last_id(archive* ar);

// 1 and the record, also of a removed slice; 0 if there is none.
int ar_slice_query(archive* ar, uint32_t slice_id, ar_slice* slice);
// The same for the first record at or above `slice_id`.
int ar_slice_query_next_or_eq(archive* ar, uint32_t slice_id, ar_slice* slice);

// Adds `change` to the archive's sizes and, unless it is null, to the open slice's, which stop at
// 0. AR_ERR_CORRUPTED if one of the archive's would fall below 0. Never waits.
int ar_slice_update_stats(archive* ar, ar_slice* slice, const ar_size_totals& change);

// The commit's step: brings the open slice's record in the slice map up to date.
int ar_slice_update_last_segment(archive* ar);

// For an archive below version 2, when it is opened: its user and compressed sizes are the sums
// over its slices.
int ar_slice_compat_sum_sizes(archive* ar);
// The upgrade from below version 6, inside its transaction.
int ar_slice_compat_set_last_segment(archive* ar);
