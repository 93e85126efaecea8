// Slices: the backups that an archive holds. Items are written into the one open slice. A full
// slice starts empty and begins a chain; the others belong to the chain of the last slice.
//
// All functions run in a coroutine of the archive's process, on an opened archive, and give 0 or
// an archive code unless they say otherwise. A change lasts from the next commit on.
#pragma once

#include <cstdint>

#include "libvornik/archive.h"
#include "platform/export.h"

enum ar_slice_type : uint8_t {
  AR_SLICE_FULL = 1,
  AR_SLICE_INCREMENTAL = 2,   // Starts out showing what the last slice shows.
  AR_SLICE_DIFFERENTIAL = 3,  // Starts out showing what the chain's full slice shows.
};

struct ar_slice {
  uint32_t id = 0;       // From 1, and never given twice.
  uint32_t base_id = 0;  // The full slice of its chain.
  ar_uuid uuid{};
  uint8_t type = 0;
  uint8_t user_type = 0;  // The caller's own, as are the features.
  uint32_t features = 0;
  uint64_t ctime = 0;  // Created and finished, in milliseconds since 1970.
  uint64_t ftime = 0;
  bool unfinished = false;
  bool deleted = false;

  // What the slice has added to the archive's sizes (statistics.h), at least 0.
  uint64_t user_size = 0;
  uint64_t compr_size = 0;
  uint64_t data_size = 0;
  uint64_t last_segment_id = 0;

  uint32_t items_added = 0;
  uint32_t items_changed = 0;
  uint32_t items_removed = 0;

  bool operator==(const ar_slice&) const = default;
};

// Commits, then opens a new slice. Without `uuid` it gets a random one, without `time_ms` the
// present time. AR_ERR_EXISTS for a uuid that the archive knows; AR_ERR_INVALID_PARAMS while a
// slice is open, and if there is no slice that the type could build on.
TRELVIK_EXPORT int archive_slice_create_ex(archive* ar, uint8_t type, uint8_t user_type,
                                           uint32_t features, const ar_uuid* uuid,
                                           const uint64_t* time_ms);
TRELVIK_EXPORT int archive_slice_create(archive* ar, uint8_t type);

// Writes out what the items have buffered and ends the open slice; AR_ERR_NOT_CURRENT_SLICE if
// there is none. A slice that was open at the last commit is open again after a reopen.
TRELVIK_EXPORT int archive_slice_finish_ex(archive* ar, const uint64_t* time_ms);
TRELVIK_EXPORT int archive_slice_finish(archive* ar);

// Before a full or a differential slice is created: commits, and sees to it that the new slice
// shares no data with the slices that it does not build on. Where the storage has volumes, its data
// begins a new one; index trees still lie in the older ones, so those must stay.
// AR_ERR_INVALID_PARAMS while a slice is open.
TRELVIK_EXPORT int archive_slice_start_chain(archive* ar, uint8_t type);

// Whether a slice is open.
TRELVIK_EXPORT bool archive_slice_unfinished(archive* ar);
TRELVIK_EXPORT bool slice_is_complete(archive* ar, const ar_slice* slice);

// These find the open slice too, and no removed one: AR_ERR_NOT_FOUND.
TRELVIK_EXPORT int archive_slice_query(archive* ar, uint32_t slice_id, ar_slice* slice);
TRELVIK_EXPORT int archive_slice_query_by_uuid(archive* ar, const ar_uuid* uuid, ar_slice* slice);
// The newest slice, if there is one of the kind asked for.
TRELVIK_EXPORT int ar_slice_last(archive* ar, ar_slice* slice, bool also_open, bool full_only);
// The newest record at or below `slice_id`, which may be that of a removed slice.
TRELVIK_EXPORT int archive_slice_query_prev_or_eq(archive* ar, uint32_t slice_id, ar_slice* slice);

// The slices from `start_slice_id` on, the open one included.
struct ar_slice_list {
  uint32_t start_slice_id = 0;
  ar_slice slice;
  archive* ar = nullptr;
};

// 1 with the next slice in the list, 0 at the end, or an archive code.
TRELVIK_EXPORT int ar_slice_list_start(archive* ar, ar_slice_list* list);
TRELVIK_EXPORT int ar_slice_list_next(ar_slice_list* list);
TRELVIK_EXPORT void ar_slice_list_release(ar_slice_list* list);
