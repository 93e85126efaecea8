// A segment in memory, and the two things that happen to it: workers prepare it, and the writer
// stores it. segments.h keeps them in order.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "libvornik/archive/segments/buffers.h"
#include "libvornik/archive/segments/codec.h"
#include "libvornik/archive/segments/segments.h"
#include "libvornik/engine/pagevec.h"

struct ar_segment_for_write {
  bool is_own() const { return !shared_buffer; }

  uint64_t id = 0;
  uint32_t slice_id = 0;
  uint32_t extents = 0;
  // The payload and the cache level; of an own segment also its extent. The payload stays until the
  // segment is stored, so a read never waits.
  ar_own_chunk chunk;
  ar_buffer shared_buffer;
  uint8_t stream_id = 0;  // Names the slot of a shared segment.
  bool handed_on = false;

  kiv_co_ref preparing;
  std::optional<ar_content_hash> hash;
  pagevec pages;  // Empty until it is packed.
};

// Starts `segment.preparing`: it hashes an own segment if the archive deduplicates, and packs it
// unless a twin seems to be stored. Each packing takes one of the `permits`.
void ar_segment_compress_async(archive* ar, ar_segment_for_write& segment, kiv_co_sem& permits);

// The writer's step for a prepared segment: 1 if its extent now names a twin, 0 if it was stored.
// Either way it is in the maps and counted in the sizes.
int ar_segment_store(archive* ar, ar_segment_for_write& segment);
