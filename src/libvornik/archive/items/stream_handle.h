// What a stream handle holds.
#pragma once

#include <cstdint>

#include "libkiv_io/locks.h"
#include "libvornik/archive/items/extents.h"
#include "libvornik/archive/items/record.h"
#include "libvornik/archive/segments/reader.h"
#include "libvornik/stream.h"

struct ar_stream {
  // Takes the reference on `record` over.
  ar_stream(ar_item* record, bool for_writing)
      : item(record), write(for_writing), cursor(*record) {}

  ar_item* const item;
  const bool write;
  kiv_co_mutex cursor_mutex;
  ar_extent_cursor cursor;
  ar_payload_ref last_segment;  // That the last read has used.
};

inline bool ar_range_wraps(uint64_t offset, uint64_t length) { return length > ~offset; }
