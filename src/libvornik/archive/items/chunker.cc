#include "libvornik/archive/items/chunker.h"

#include "libkiv_io/bug.h"

uint32_t ar_hb_chunk_size(const bufqueue& queue, uint64_t offset, const ar_hash_window& window,
                          bool final) {
  const uint32_t queued = bufqueue_get_size(queue);
  KIV_ASSERT(queued > 0);
  if (final && queued <= AR_MAX_CHUNK_SIZE) return queued;
  if (queued < AR_MAX_CHUNK_SIZE) return 0;

  // A forced cut gets back in step too, unless that would leave too short a chunk.
  const auto past_step = static_cast<uint32_t>(offset % window.step);
  const uint32_t limit = past_step <= AR_MAX_CHUNK_SIZE - AR_MIN_CHUNK_SIZE
                             ? AR_MAX_CHUNK_SIZE - past_step
                             : AR_MAX_CHUNK_SIZE;
  const uint32_t mask = (1U << window.bits) - 1;
  const uint64_t to_step = past_step != 0 ? window.step - past_step : 0;
  for (uint64_t cut = AR_MIN_CHUNK_SIZE + to_step; cut < limit; cut += window.step) {
    if ((bufqueue_crc32(queue, cut - window.width, window.width) & mask) == 0) {
      return static_cast<uint32_t>(cut);
    }
  }
  return limit;
}

uint32_t ar_default_chunk_size(uint32_t queued, uint32_t segment_header_size, bool final) {
  const uint32_t length = 0x3FE00 - segment_header_size;
  if (queued >= length + AR_MIN_CHUNK_SIZE) return length;
  return final ? queued : 0;
}
