// Reading stored segments. A segment is checked, decrypted and unpacked once, on a worker, however
// many read it at a time; its payload then stays in the page cache in place of its pages.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "libkiv_io/coroutine.h"
#include "libvornik/archive/segments/buffers.h"

struct archive;
struct segment_info;

// The plain bytes of a segment.
struct ar_segment_payload {
  std::span<const uint8_t> bytes() const { return {buffer.get(), size}; }

  uint64_t segment_id = 0;
  uint32_t key_id = 0;  // 0 unless it is stored encrypted.
  uint32_t size = 0;
  ar_buffer buffer;
};
using ar_payload_ref = std::shared_ptr<const ar_segment_payload>;

// Bytes that are wanted of a segment, and where to.
struct ar_segment_range {
  uint64_t segment_id = 0;
  uint32_t offset = 0;
  std::span<uint8_t> destination;
};

// AR_ERR_CORRUPTED if the range passes the payload's end. Any thread.
int ar_segment_copy_data(uint32_t ar_id, std::span<const uint8_t> payload,
                         const ar_segment_range& range);

// One read of one segment. It stays where it is until its coroutine has ended.
struct ar_read_job {
  ar_read_job(archive* its_archive, const segment_info& info, const ar_segment_range& wanted);

  archive* ar;
  uint64_t first_page;
  uint32_t pages;
  uint8_t cache_level;
  ar_segment_range range;

  kiv_co_ref coroutine;    // To be joined; null if none was needed.
  ar_payload_ref payload;  // After a success: for further reads of the segment.
  int result = 0;
};

// Does the job in the calling coroutine and gives its result: AR_ERR_CORRUPTED for any damage.
int ar_segment_read(ar_read_job* job);
// Does it at once if the payload is cached, and else starts a coroutine for it. Never waits.
void ar_segment_read_async(ar_read_job* job);

// Decodes a segment from its pages, whatever payload is cached, and caches nothing of it. After
// `ar_io_forget_pages` the pages come from the storage.
int ar_segment_read_raw(archive* ar, uint64_t segment_id, const segment_info& info,
                        ar_payload_ref* payload);
